// cal_pass.h: the passes of the sensor over the white strip, from which the calibration learns.
//
//     cal_run_pass("who", target, [] { set light and gains }, [](const cal_rows &rows) { look });
//
// With the target SCAN_TARGET_CAL_STILL a pass stands, with SCAN_TARGET_CAL_ALT it moves over the
// strip. It gives all its rows at once, uncorrected, with 16 bits a pixel. All of it runs on the
// scan task, while scanvar_current() is the calibration's. `who` names the caller in the log.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/calibration/cal_case.h"
#include "common/scan/mechanism/scanmech.h"

// The rows of a pass.
constexpr std::uint32_t cal_least_rows = 31, cal_most_rows = 600;

// Sets the scanvar's area to the whole sensor, and the case's sizes.
void cal_horizontal_setup(calibration_case &cal);
// How many rows a pass has, unless it moves over the strip: "cal_max_lines_avg_300" and its like in
// the scan data store, or a default.
std::uint32_t cal_get_max_lines_avg(std::uint32_t dpi);

struct cal_rows {
    std::uint16_t *samples[3];    // of red, green and blue; a grey scan's are all the same
    std::uint32_t num_rows, ppr;  // rows, and pixels in each

    std::span<std::uint16_t> row(unsigned color, std::uint32_t number) const
    {
        return {samples[color] + number * ppr, ppr};
    }
};

// The steps of cal_run_pass(). One that fails leaves nothing open.
cal_error cal_scan_lines_open(const char *who, scan_target_type target);
cal_error cal_scan_lines_run(const char *who);
cal_rows cal_get_pixel_buffers(scan_cmode cmode);
cal_error cal_scan_lines_close();

// Why the last pass failed. Cleared by the call.
SCANERR cal_take_scan_error();

// `look` may change the samples, which are gone after it. It returns a cal_error.
template <class Set, class Look>
cal_error cal_run_pass(const char *who, scan_target_type target, Set set, Look look)
{
    if (cal_error calerr = cal_scan_lines_open(who, target); calerr != CALERR_NONE)
        return calerr;
    set();
    if (cal_error calerr = cal_scan_lines_run(who); calerr != CALERR_NONE)
        return calerr;
    const cal_error look_error = look(cal_get_pixel_buffers(scanvar_current().cmode));
    const cal_error close_error = cal_scan_lines_close();
    return look_error != CALERR_NONE ? look_error : close_error;
}
