// scansen.h: what the scanner must know of the product's image sensor. The product defines these
// functions.
#pragma once

#include <cstdint>

#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_errors.h"

// The places of a clock's edges in a pixel's period; 0xFF: no edge.
struct scan_clock_edges {
    std::uint8_t edge[4] = {0xFF, 0xFF, 0xFF, 0xFF};
};

// A place in the pixel's period, and what the front end's data lines do there.
struct scan_afe_step {
    std::uint8_t position = 0xFF;
    std::uint8_t code = 0;
};

// The sensor's timing, as the scan interface's registers take it (scif_registers.h). These defaults
// are for whatever a sensor doesn't need. Where a comment names only bits, nobody knows more.
struct scan_sensor_conf {
    bool enable = true;
    std::uint8_t mode = 0;  // SCFG2: bits 27-26
    std::uint32_t sensor_freq_khz = 0;
    bool plain_samples = true;  // else PIC's normaliser needs its input flag

    std::uint8_t flags[8] = {};   // SCFG1, from bit 31 down
    std::uint8_t fields[6] = {};  // SCFG1: bits 19-16, 15-12, 11, 8, 7-4, 3-0
    std::uint8_t codes[16] = {};  // SCFG3, from bits 31-30 down

    bool line_start_on = false;
    std::uint8_t line_start[2] = {0xFF, 0xFF};
    std::uint8_t start_pulse_on = 0, start_pulse_off = 0;
    std::uint8_t more_starts[8] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    std::uint8_t clock_flags[2] = {};  // CCFG, bits 31 and 30
    std::uint8_t clock_places[3] = {0xFF, 0xFF, 0xFF};

    scan_clock_edges sensor_clock[6];  // SCLK1 to SCLK6
    scan_clock_edges afe_clock[6];     // ACLK1 to ACLK6
    scan_afe_step afe_steps[12];
    std::uint8_t sequence[6] = {};  // PSEQ1 and PSEQ2

    bool enable_external = false, enable_parallel = false;  // the paths from the sensor
};

struct sensor_margins {
    std::uint32_t dpi;
    std::int32_t left, active, right;  // in pixels
};

// For the interleave of sensors that are read out in segments.
struct cisx_segment {
    std::uint32_t num_dummy, num_data;  // pixels
    bool append;                        // a bit of CisxCfg; its effect isn't known
};
struct cisxsensor {
    std::uint32_t num_segments;
    cisx_segment segments[3];
    std::uint32_t config;       // CisxCfg, bits 10-8
    std::uint32_t cbiout_pace;  // 0: as it is
};

// `sensor` is always 0: the product has one.

void scansen_onetime_init();
void scansen_get_sensor_conf(std::uint32_t sensor, scan_cmode cmode, std::uint32_t dpi,
                             scan_sensor_conf &conf);
// SCANERR_INVALID_PARAM: the sensor doesn't have the resolution.
SCANERR scansen_get_margins(std::uint32_t dpi, sensor_margins &margins);
// The pixels of a line, with its dark ones. Leaves `scanx` alone for an unknown resolution, and
// returns SCANERR_NONE all the same.
SCANERR scansen_calc_scanx(std::uint32_t sensor, std::uint32_t dpi, std::uint32_t &scanx);
// SCANERR_NO_ENTRY: the sensor needs no interleave.
SCANERR scansen_get_cisx_conf(std::uint32_t dpi, cisxsensor &conf);

// What the sensor needs when scanimg is set up, run, paused and resumed.
SCANERR scansen_setup(scan_cmode cmode, std::uint32_t dpi);
SCANERR scansen_lamp_on();
SCANERR scansen_pause();
SCANERR scansen_resume();

void scansen_set_led_enable(std::uint32_t sensor, bool red, bool green, bool blue);
void scansen_leds_off();
// In percent of the longest time: gates 0 to 100, duties 1 to 100.
void scansen_set_led_gates(std::uint32_t sensor, scan_cmode cmode, std::uint32_t scanx,
                           std::uint32_t red, std::uint32_t green, std::uint32_t blue);
void scansen_set_led_duty(std::uint32_t sensor, std::uint32_t red, std::uint32_t green,
                          std::uint32_t blue);
