// cal_case.h: what the steps of a calibration share: the settings that they find, and the limits.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/scan/sensor/scanimg.h"
#include "common/scan/settings/scanvar.h"

// What a step returns. The log shows the numbers.
enum cal_error : std::int16_t {
    CALERR_NONE = 0,
    CALERR_NO_MEMORY = -1,
    CALERR_TOO_MANY_ROWS = -2,
    CALERR_PASS_FAILED = -3,  // the scanner's own error is kept: see cal_pass.h
    CALERR_NO_STRIP = -6,     // the white strip wasn't found
    CALERR_NO_GAIN_RED = -300,
    CALERR_NO_GAIN_GREEN = -301,
    CALERR_NO_GAIN_BLUE = -302,
    CALERR_BAD_PIXELS = -400,  // too many side by side
};

// Gains above `low` and up to `high`, in hundredths. Each calibration counts the pixels that need
// them.
struct cal_band {
    std::uint32_t low, high;
};
constexpr unsigned cal_bands = 3;
constexpr cal_band bandDefines[cal_bands] = {{200, 250}, {250, 300}, {300, 20000}};
using cal_band_counts = std::uint32_t[cal_bands];

struct calibration_case {
    std::uint32_t hres, vres;
    scan_cmode cmode;
    std::uint32_t pixels_to_scan = 0;

    // Red, green and blue, like all that follow.
    scanimg_percents pwm = {100, 100, 100};  // the LEDs' duty
    scanimg_percents exp = {100, 100, 100};  // their exposure
    scan_triple<float> gain = {1, 1, 1};
    scan_triple<std::int32_t> offset = {};
    cal_band_counts pixelsInBand[3] = {};

    unsigned colors() const { return cmode == SCAN_CMODE_COLOR ? 3 : 1; }
};

// As the image sensor takes them: at least 1.
inline scanimg_percents cal_gain_percents(const scan_triple<float> &gain)
{
    scanimg_percents percents;
    for (unsigned i = 0; i < percents.size(); ++i)
        percents[i] = std::max(static_cast<std::uint32_t>(gain[i] * 100), 1u);
    return percents;
}
