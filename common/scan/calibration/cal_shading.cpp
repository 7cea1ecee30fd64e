#include "common/scan/calibration/cal_shading.h"

#include <algorithm>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/scan/calibration/cal_metadata.h"
#include "common/scan/calibration/cal_pass.h"
#include "common/scan/calibration/cal_strip.h"
#include "common/scan/calibration/cal_table.h"
#include "common/scan/correction/pic_shading.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr char pass_log[] = "get_data_and_average";

// A clean line of each colour.
using cal_lines = std::vector<std::uint16_t>[3];

cal_error average_strip(const calibration_case &cal, const cal_rows &rows, cal_lines &lines)
{
    scif_set_led_enables(false, false, false);
    scanlog_print2("get_data_and_average num_rows_in_buffer=%d pixels_per_row=%d\n", rows.num_rows,
                   rows.ppr);
    for (unsigned color = 0; color < cal.colors(); ++color) {
        std::uint32_t start = 0, end = rows.num_rows;
        // A short pass lies wholly on the strip.
        constexpr std::uint32_t short_pass = 100;
        if (rows.num_rows > short_pass) {
            cal_error calerr =
                find_cal_strip(rows.samples[color], rows.ppr, rows.num_rows, start, end);
            if (calerr != CALERR_NONE) {
                scanlog_print1("get_data_and_average find_cal_strip failed: calerr=%d\n", calerr);
                return calerr;
            }
            scanlog_print2("get_data_and_average nr=%d sr=%u er=%u\n", rows.num_rows, start, end);
        }
        const std::uint16_t *samples = rows.row(color, start).data();
        cal_error calerr =
            cal_send_pixel_array(cal_tag_raw_rows, cal, color, {samples, (end - start) * rows.ppr});
        if (calerr != CALERR_NONE)
            return calerr;
        lines[color].resize(cal.pixels_to_scan);
        average_lines(samples, end - start, lines[color]);
    }
    return CALERR_NONE;
}

// With the LEDs off the carriage may stand.
cal_error get_data_and_average(const calibration_case &cal, bool light, cal_lines &lines)
{
    const scanimg_percents exposure = light ? cal.exp : scanimg_percents{};
    cal_send_scan_id(light ? cal_id_white : cal_id_black);
    cal_send_triple(cal_tag_led_enable, scan_triple<bool>{light, light, light});
    scanmech_enable_motor_motion(light);
    return cal_run_pass(
        pass_log, light ? SCAN_TARGET_CAL_ALT : SCAN_TARGET_CAL_STILL,
        [&] {
            scanimg_set_analog_offset(scanimg_only_sensor, cal.offset);
            scanimg_set_analog_gain(scanimg_only_sensor, cal_gain_percents(cal.gain));
            scanimg_set_led_enable(scanimg_only_sensor, {light, light, light});
            scanimg_set_exposure(scanimg_only_sensor, exposure);
            cal_send_triple(cal_tag_exposure, exposure);
            scanimg_set_led_duty(scanimg_only_sensor, cal.pwm);
        },
        [&](const cal_rows &rows) { return average_strip(cal, rows, lines); });
}

cal_limits get_limits()
{
    const cal_limits usual;
    std::int32_t max_consecutive, stop_on_bad_pixels;
    scands_get_or_default("cal_max_cons_digital_fail_pixels", max_consecutive,
                          usual.max_consecutive);
    scands_get_or_default("cal_stop_on_bad_pixels", stop_on_bad_pixels, usual.stop_on_bad_pixels);
    return {.max_consecutive = max_consecutive, .stop_on_bad_pixels = stop_on_bad_pixels != 0};
}

cal_error fill_table(calibration_case &cal, const cal_lines &white, const cal_lines &black,
                     cal_cache_entry &entry)
{
    DBG_ASSERT_TEXT("cached_cal->prnudsnu_lut != NULL", entry.prnudsnu_lut);
    const scanvar &sv = scanvar_current();
    const cal_limits limits = get_limits();
    for (unsigned color = 0; color < cal.colors(); ++color) {
        cal_statistics found;
        cal_error calerr = correct_prnu_dsnu(
            white[color], black[color], {sv.cal_white_digital[color], sv.cal_black_digital[color]},
            limits, entry.prnudsnu_lut + color * entry.plane_bytes(), found);
        if (calerr != CALERR_NONE) {
            scanlog_print1("cal_calc_digital_correction correct_prnu_dsnu failed with calerr=%d\n",
                           calerr);
            return calerr;
        }
        std::ranges::copy(found.in_band, cal.pixelsInBand[color]);
        scanlog_print2("color=%d bad_prnu=%d bad_dsnu=%d max_gains=%d replaced=%d "
                       "num_clusters=%d\n",
                       color, found.bad_prnu, found.bad_dsnu, found.max_gains, found.replaced,
                       found.num_clusters);
    }
    cal_send_band_counts(cal);
    return CALERR_NONE;
}

cal_error measure(calibration_case &cal, cal_lines &white, cal_lines &black)
{
    if (cal_error calerr = get_data_and_average(cal, true, white); calerr != CALERR_NONE)
        return calerr;
    if (cal_error calerr = get_data_and_average(cal, false, black); calerr != CALERR_NONE)
        return calerr;
    for (unsigned color = 0; color < cal.colors(); ++color) {
        cal_error calerr = cal_send_pixel_array(cal_tag_white, cal, color, white[color]);
        if (calerr == CALERR_NONE)
            calerr = cal_send_pixel_array(cal_tag_black, cal, color, black[color]);
        if (calerr != CALERR_NONE)
            return calerr;
    }
    return CALERR_NONE;
}

}  // namespace

cal_error cal_calc_digital_correction(calibration_case &cal, cal_cache_entry &entry)
{
    scanlog_print2("%s\n", __func__);
    pic_prnudsnu_set_bypass_all(true);
    cal_lines white, black;
    cal_error calerr = measure(cal, white, black);
    if (calerr == CALERR_NONE)
        calerr = fill_table(cal, white, black, entry);
    if (calerr != CALERR_NONE)
        scanlog_print1("%s failed calerr=%d\n", __func__, calerr);
    return calerr;
}
