/*
 * Gets the scanner ready at start-up. The carriage goes home first, because its positions count
 * from the stop; then the black mark is searched for, and its edges go to the bed's module, which
 * derives margins and lines from them. Calibration follows, and last the feeder, if there is one.
 * An error in the carriage's part ends the start before the feeder is touched. The flag state is
 * shared through its getter and setter.
 */
#include "oem/brivan/mfp_tesmar/scanner/boot_check.h"

#include "common/scan/calibration/calibrate.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scanlog.h"
#include "oem/brivan/mfp_tesmar/scanner/bed.h"
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder_sensors.h"
#include "oem/brivan/mfp_tesmar/scanner/notch_find.h"

namespace {

// "Flag", "mark" and "notch" are one thing: the black mark beside the glass.
smech_flag_state flag_state = smech_marks_not_found;

// Finds the mark, and measures the bed from it.
SCANERR smech_flag_find()
{
    // Cleared first, so that a search that fails doesn't leave an earlier "found" standing.
    smech_set_flag_state(smech_marks_not_found);
    scanimg_set_sensor_init_flag(true);
    notch_place mark;
    const SCANERR scerr = smech_notch_find(mark);
    if (scerr != SCANERR_NONE)
        return scerr;
    // The bed gets the mark before the state says "found", so whoever sees that state can use the
    // bed's getters.
    bed_set_mark(mark.upper, mark.right);
    smech_set_flag_state(smech_marks_found);
    return SCANERR_NONE;
}

// Tries twice: light or home may have been poor the first time.
SCANERR find_mark()
{
    SCANERR scerr = smech_flag_find();
    if (scerr == SCANERR_NONE)
        return scerr;
    scanlog_print1("mt smech_flag_find 2th begin\n");
    // A failure here has set its own hardware error already, so NoHome is left to a second failed
    // search.
    if (scerr = smech_brivan_move_to_home(); scerr != SCANERR_NONE)
        return scerr;
    scerr = smech_flag_find();
    if (scerr != SCANERR_NONE) {
        scan_set_hw_error(ScannerHWError_NoHome);
        scanlog_print1("[test]cal err=%d\n", scerr);
    }
    return scerr;
}

// Finds light, gains and offsets, which hold for every scan.
SCANERR smech_fast_cal_at_boot()
{
    scanvar *sv = scanplat_new_cal_color_scanvar();
    if (sv == nullptr)
        return SCANERR_OUT_OF_MEMORY;
    scanvar_set_dpi(*sv, 600);
    scanvar_push(sv);
    constexpr bool force = true, do_analog = true, do_shading = false;
    const SCANERR error = calibrate(scanimg_only_sensor_bit, sv->hw_dpi_horiz, SCAN_CMODE_COLOR,
                                    force, do_analog, do_shading);
    // Popped before it is deleted, so that no freed record stays pushed. The error is kept until
    // both are done.
    scanvar_pop();
    scanvar_delete(sv);
    return error;
}

SCANERR prepare_carriage()
{
    if (const SCANERR scerr = smech_brivan_move_to_home(); scerr != SCANERR_NONE)
        return scerr;
    if (const SCANERR scerr = find_mark(); scerr != SCANERR_NONE)
        return scerr;
    // The result waits until the carriage is home again, so a failed calibration doesn't leave it
    // out on the bed. If going home fails too, that error is the one returned.
    const SCANERR error = smech_fast_cal_at_boot();
    if (const SCANERR scerr = smech_brivan_move_to_home(); scerr != SCANERR_NONE)
        return scerr;
    if (error == SCANERR_NONE)
        return SCANERR_NONE;
    // The text says 300, but the calibration runs at 600 dpi.
    scanlog_print1("%s:300 COLOR calibration failed error=%d\n", "smech_fast_home_at_boot", error);
    scan_set_hw_error(ScannerHWError_Calibration);
    // Whatever went wrong in the calibration, even a lack of memory, becomes this one code. The
    // log keeps the first.
    return SCANERR_HARDWARE;
}

SCANERR prepare_feeder()
{
    // With paper at the sensor the motor isn't started. The jam is reported, and the self-test
    // still succeeds.
    if (adf_get_sensor_pip()) {
        scanlog_print1("ADF jam!!\n");
        smech_report_jam();
        return SCANERR_NONE;
    }
    scanlog_print2("ADF piece back\n");
    // This may report a jam as well and yet return no error. An error means that the motor didn't
    // come to a stop in time.
    const SCANERR scerr = adf_revise_piece_back();
    if (scerr != SCANERR_NONE)
        scan_set_hw_error(ScannerHWError_MotorMoveProblem);
    return scerr;
}

}  // namespace

SCANERR smech_brivan_selftest()
{
    if (const SCANERR scerr = prepare_carriage(); scerr != SCANERR_NONE)
        return scerr;
    return scanplat_has_adf() ? prepare_feeder() : SCANERR_NONE;
}

smech_flag_state smech_get_flag_state()
{
    return flag_state;
}

void smech_set_flag_state(smech_flag_state state)
{
    flag_state = state;
}
