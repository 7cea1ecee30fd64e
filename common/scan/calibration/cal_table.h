// cal_table.h: computes the shading table of one colour from a white and a black line.
//
// The correction of a pixel is (sample - 16 * DSNU) * (1 + PRNU / 1024). It brings the pixel's
// black to a hundredth of the black target, and puts its white above that by the difference of both
// targets. pic_shading.h tells the entries' layout.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/calibration/cal_case.h"

constexpr std::uint32_t lut_bytes_per_pixel = 3;
// The largest PRNU and DSNU. As a PRNU, it marks a pixel that its neighbours may replace.
constexpr std::uint32_t max_digital_correction = 4095;
constexpr std::uint32_t bpr_marker = max_digital_correction;

struct cal_targets {
    std::uint32_t white, black;
};

struct cal_limits {
    // Pixels side by side that may need too much gain: at 600 dpi, a whole chip of the sensor.
    std::int32_t max_consecutive = 432;
    bool stop_on_bad_pixels = true;
};

struct cal_statistics {
    std::uint32_t bad_prnu;      // pixels that need too much gain
    std::uint32_t bad_dsnu;      // pixels whose black is too light
    std::uint32_t max_gains;     // of the bad pixels: those that got the largest gain
    std::uint32_t replaced;      // of the bad pixels: those that are marked for replacement
    std::uint32_t num_clusters;  // runs of more than 3 bad pixels; a long one counts every 52
    std::uint32_t overlong_run;  // length of the last run beyond max_consecutive, or 0
    cal_band_counts in_band;
};

// Fills `lut`, which has room for an entry for each pixel. CALERR_BAD_PIXELS: the sensor is broken,
// or dirty.
cal_error correct_prnu_dsnu(std::span<const std::uint16_t> white,
                            std::span<const std::uint16_t> black, cal_targets targets,
                            const cal_limits &limits, std::uint8_t *lut,
                            cal_statistics &statistics);
