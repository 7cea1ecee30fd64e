// cal_run.h: what a scan needs of the calibration, besides the measuring (calibrate.h). For the
// scan task.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/settings/scanvar.h"

// Applies what calibrate() found for this resolution. Returns SCANERR_NO_ENTRY when it found
// nothing. A counted use makes the results grow old. `cal_mode` is the scanvar's; with
// SCAN_CAL_MODE_OFF nothing is applied. `sensor_bitmask` has no effect: the product has one sensor.
SCANERR cal_load_from_cache(std::uint32_t dpi, scan_cmode cmode, bool count_use,
                            std::uint8_t cal_mode, std::uint32_t sensor_bitmask);
// Prepares the interleave block for the scan. Fails for a sensor that doesn't need the block, which
// stays in bypass then.
SCANERR cal_cisx_start(const scanvar &sv);
// Halts when the shading table doesn't fit the rows of the scan that is about to start.
SCANERR prnudsnu_sanity_check(scan_cmode cmode);
// Sets how the shading stage reads the tables of cal_table.h.
void cal_config_setup_block();
// Sets that, and takes every correction of the sensor's pixels out of the way.
void cal_pic_bypass_all();
// After each run: gives up what cal_load_from_cache() and cal_cisx_start() took.
void cal_done();

// Whether the last calibration found too many bad pixels. The flag stays until it is cleared.
bool cal_get_too_many_bad_pixels();
void cal_set_too_many_bad_pixels(bool found);

// The correction of each pixel that the last calibration found, as the hardware reads it: see
// common/scan/correction/pic_shading.h. Returns false when there is none. The scan task may free
// it: others copy it with interrupts masked.
struct cal_shading_table {
    std::span<const std::uint8_t> data;  // a plane for each colour
    std::uint32_t pixels;
    std::uint32_t bytes_per_pixel;
    // Whether entries have a quadratic coefficient (pic_shading.h): never, in this product.
    bool use_quad;
};
bool cal_get_shading_table(std::uint32_t dpi, scan_cmode cmode, cal_shading_table &table);
