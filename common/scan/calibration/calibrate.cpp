#include "common/scan/calibration/calibrate.h"

#include "common/base/debug/assert.h"
#include "common/scan/calibration/cal_analog.h"
#include "common/scan/calibration/cal_cache.h"
#include "common/scan/calibration/cal_metadata.h"
#include "common/scan/calibration/cal_pass.h"
#include "common/scan/calibration/cal_run.h"
#include "common/scan/calibration/cal_shading.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"
#include "kits/kernel/kernel.h"

namespace {

// Light, gains and offsets are measured at the start, and serve every scan.
struct {
    scan_triple<std::int32_t> offset;
    scan_triple<float> gain = {1, 1, 1};
    scanimg_percents pwm = {100, 100, 100}, exp = {100, 100, 100};
} cal_saved_analog;

cal_error report(const char *step, cal_error calerr)
{
    if (calerr != CALERR_NONE)
        scanlog_print1("processCalibrationCase %s failed with calerr=%d\n", step, calerr);
    return calerr;
}

// A short pass with dim light, whose rows nobody looks at: it brings the carriage to the strip, and
// the sensor to its working state.
cal_error cal_dummy_scan()
{
    auto set_dim = [] {
        cal_send_scan_id(cal_id_dummy);
        scanimg_set_analog_offset(scanimg_only_sensor, {0, 0, 0});
        scanimg_set_analog_gain(scanimg_only_sensor, {218, 218, 218});
        scanimg_set_led_duty(scanimg_only_sensor, {30, 30, 30});
        scanimg_set_exposure(scanimg_only_sensor, {100, 100, 100});
        scanimg_set_led_enable(scanimg_only_sensor, {true, true, true});
    };
    const cal_error calerr = cal_run_pass(__func__, SCAN_TARGET_CAL_STILL, set_dim,
                                          [](const cal_rows &) { return CALERR_NONE; });
    if (calerr != CALERR_NONE)
        scanlog_print1("processCalibrationCase cal_dummy_scan failed, err=%d\n", calerr);
    return calerr;
}

cal_error search_analog_settings(calibration_case &cal)
{
    if (cal_error calerr = cal_dummy_scan(); calerr != CALERR_NONE)
        return calerr;
    smech_set_flag_state(smech_after_dummy_scan);
    static constexpr struct {
        const char *name;
        cal_error (*run)(calibration_case &cal);
    } steps[] = {
        {"calc_analog_offset()", cal_calc_analog_offset_new},
        {"cal_calc_led_pwm()", cal_calc_led_pwm},
        {"cal_calc_analog_gain()", cal_calc_analog_gain},
    };
    for (const auto &step : steps) {
        if (cal_error calerr = report(step.name, step.run(cal)); calerr != CALERR_NONE)
            return calerr;
    }
    return CALERR_NONE;
}

cal_error calibrate_analog(calibration_case &cal)
{
    if (cal_error calerr = search_analog_settings(cal); calerr != CALERR_NONE)
        return calerr;
    smech_set_flag_state(smech_analog_done);
    scanimg_set_sensor_init_flag(true);
    scif_clock(false);
    cal_saved_analog = {cal.offset, cal.gain, cal.pwm, cal.exp};
    scanimg_set_analog_offset(scanimg_only_sensor, cal.offset);
    scanimg_force_analog_gain(scanimg_only_sensor, cal_gain_percents(cal.gain));
    scanimg_apply_afe();
    return CALERR_NONE;
}

cal_error calibrate_shading(calibration_case &cal, cal_cache_entry &entry)
{
    scanlog_print2("processCalibrationCase shading start,systime=%ld\n", tx_time_get());
    cal.offset = cal_saved_analog.offset;
    cal.gain = cal_saved_analog.gain;
    cal.pwm = cal_saved_analog.pwm;
    cal.exp = cal_saved_analog.exp;
    // Nobody knows why only a grey scan needs this pass.
    if (cal.cmode == SCAN_CMODE_MONO) {
        if (cal_error calerr = cal_dummy_scan(); calerr != CALERR_NONE)
            return calerr;
    }
    const cal_error calerr = cal_calc_digital_correction(cal, entry);
    cal_set_too_many_bad_pixels(calerr == CALERR_BAD_PIXELS);
    if (report("cal_calc_digital_correction()", calerr) != CALERR_NONE)
        smech_move_to_home();
    return calerr;
}

cal_error processCalibrationCase(calibration_case &cal, cal_cache_entry &entry, bool do_analog,
                                 bool do_shading)
{
    cal_send_all_calcase_metadata(cal);
    cal_send_values({{cal_tag_bits, 16}, {cal_tag_rows, cal_get_max_lines_avg(cal.hres)}});
    cal_error calerr = cal_cache_allocate(entry, cal.pixels_to_scan);
    if (calerr != CALERR_NONE) {
        scanlog_print1("%s cal_setup failed\n", __func__);
        return calerr;
    }
    if (do_analog)
        calerr = calibrate_analog(cal);
    if (calerr == CALERR_NONE && do_shading)
        calerr = calibrate_shading(cal, entry);
    if (calerr == CALERR_NONE) {
        cal_cache_store(entry, cal);
        return CALERR_NONE;
    }
    cal_cache_empty(entry);
    scanlog_print1("WARNING: CALIBRATION FAILED! err=%d\n", calerr);
    return calerr;
}

SCANERR cal_map_error(cal_error calerr)
{
    const SCANERR scerr = cal_take_scan_error();
    if (calerr == CALERR_NONE)
        return SCANERR_NONE;
    if (calerr == CALERR_NO_MEMORY)
        return SCANERR_OUT_OF_MEMORY;
    return calerr == CALERR_PASS_FAILED && scerr != SCANERR_NONE ? scerr : SCANERR_NO_CALIBRATION;
}

// Whether the entry must be measured anew.
bool do_cal(bool forceCalOn, const cal_cache_entry &entry)
{
    if (forceCalOn) {
        scanlog_print2("%s=true: calibration case forceCalOn\n", __func__);
        return true;
    }
    return cal_cache_is_stale(entry);
}

cal_error run_case(calibration_case &cal, bool force, bool do_analog, bool do_shading)
{
    scanvar &sv = scanvar_current();
    scanvar_complete_cal_targets(sv);
    scanvar_set_pic_bpp(sv, 16);
    pic_wdma_set_bpp(16);
    cal_horizontal_setup(cal);
    cal_cache_entry *entry = cal_cache_lookup(cal.hres, cal.cmode);
    DBG_ASSERT_TEXT("calerr==0", entry);
    const bool keeps = scan_get_debug_flags() & SCAN_CONFIG_KEEP_CAL;
    if (entry->prnudsnu_lut && !keeps && do_cal(force, *entry))
        cal_cache_empty(*entry);
    if (entry->prnudsnu_lut)
        return CALERR_NONE;
    const cal_error calerr = processCalibrationCase(cal, *entry, do_analog, do_shading);
    scanmech_enable_motor_motion(true);
    return calerr;
}

}  // namespace

SCANERR calibrate(std::uint32_t sensor_bitmask, std::uint32_t dpi, scan_cmode cmode, bool force,
                  bool do_analog, bool do_shading)
{
    if (!scancap_has_dpi(SCAN_DOC_FLATBED, dpi)) {
        scanlog_print1("%s unsupported sensor dpi=%d\n", __func__, dpi);
        return SCANERR_INVALID_PARAM;
    }
    DBG_ASSERT_TEXT("scanType==SCAN_CMODE_MONO||scanType==SCAN_CMODE_COLOR",
                    cmode == SCAN_CMODE_MONO || cmode == SCAN_CMODE_COLOR);
    DBG_ASSERT_VALUE(sensor_bitmask == scanimg_only_sensor_bit, sensor_bitmask);
    cal_send_values({{cal_tag_sensor, scanimg_only_sensor}});
    pic_setup_for_scan();
    cal_pic_bypass_all();
    calibration_case cal{.hres = dpi, .vres = dpi, .cmode = cmode};
    cal_error calerr = CALERR_NONE;
    if (scanvar_current().cal_mode != SCAN_CAL_MODE_OFF &&
        !(scan_get_debug_flags() & SCAN_CONFIG_NOCAL))
        calerr = run_case(cal, force, do_analog, do_shading);
    cal_done();
    return cal_map_error(calerr);
}
