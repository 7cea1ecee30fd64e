// cal_cache.h: what the last calibrations found, one entry for each resolution and colour mode.
//
// An entry is filled by a calibration, used by the scans after it, and emptied before the next.
// Only the scan task changes it. Other threads may copy a valid table with interrupts masked.
#pragma once

#include <cstdint>

#include "common/scan/calibration/cal_case.h"
#include "common/scan/support/scan_errors.h"

struct cal_cache_entry {
    std::uint32_t hres;
    scan_cmode cmode;

    bool valid;
    scanimg_percents led_exp, led_pwm;
    scan_triple<std::int32_t> offset;
    scan_triple<float> gain;
    // The shading table of whole lines, a plane for each colour, and room for the part of it that
    // the current scan needs. For DMA.
    std::uint8_t *prnudsnu_lut, *cur_prnudsnu_lut;
    std::uint32_t pixels;
    std::uint32_t use_count;      // scans
    std::uint32_t creation_time;  // seconds since the start

    unsigned planes() const { return cmode == SCAN_CMODE_COLOR ? 3 : 1; }
    std::uint32_t plane_bytes() const;
};

// The pixels that a scan may need a table for. A test may scan the sensor's dummy pixels beside the
// line, too.
std::uint32_t cal_get_widest_window(std::uint32_t dpi);
// Null for an unknown resolution.
cal_cache_entry *cal_cache_lookup(std::uint32_t dpi, scan_cmode cmode);
// Makes room for the tables of a calibration. The entry must be empty.
cal_error cal_cache_allocate(cal_cache_entry &entry, std::uint32_t pixels);
// Takes over what the case found. The table is filled already.
void cal_cache_store(cal_cache_entry &entry, const calibration_case &cal);
void cal_cache_empty(cal_cache_entry &entry);

// Whether the entry is too old, or served too many scans.
bool cal_cache_is_stale(const cal_cache_entry &entry);

// For the debug commands. The second empties the cache before the next scan.
void cal_cache_print(std::uint32_t hres, scan_cmode cmode);
SCANERR cal_cache_flush();
void cal_cache_init();
