// scanlib.cpp: a whole scan: calibration, mechanism, and the pass that makes the page.
#include "common/scan/manager/scanlib.h"

#include "common/base/debug/assert.h"
#include "common/scan/calibration/cal_run.h"
#include "common/scan/calibration/calibrate.h"
#include "common/scan/manager/scanlib_parts.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr char who[] = "scanlib2_setup_and_run";
constexpr std::int32_t cancel_patience_usec = 1'000'000;

void tell_manager(scan_msg_type type)
{
    SCANERR scerr = scantask_msg_to_scanman({.msgType = type});
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}

// Takes the finished scan's settings off the stack and gives them back to the client. Without one
// they stay with the caller.
void scanlib_return_scanvar(scanvar *&sv)
{
    scanvar *tmp_sv = scanvar_pop();
    DBG_ASSERT(tmp_sv == sv);
    scantask_send_scan_end(sv);
}

// What the scan data store says wins.
void apply_overrides(scanvar &sv)
{
    std::int32_t value;
    if (scands_get_or_default("dump_siqfile", value, 0) == SCANERR_NONE && value != 0)
        scanvar_siq_print(sv);
    scands_get_or_default("chipgap", value, sv.use_fw_margins);
    // The gaps are filled only where they show.
    sv.use_fw_margins = value != 0 && sv.hw_dpi_horiz == 600 && sv.doc_src == SCAN_DOC_FLATBED;
}

// --- calibration, with settings of its own above the scan's

void report_bad_pixels()
{
    if (!cal_get_too_many_bad_pixels())
        return;
    cal_set_too_many_bad_pixels(false);
    scanlog_print1("too many bad pixels!!\n  notice UI shading NG! \n");
    scanman_report_shading_error();
}

SCANERR run_calibration(const scanvar &sv)
{
    scanvar *cal_sv = scanvar_copy_calibration(&sv);
    if (!cal_sv) {
        scanlog_print1("scantask failed to get cal scanvars\n");
        return SCANERR_OUT_OF_MEMORY;
    }
    if (sv.scan_callback_fn && sv.capture_cal) {
        scanlog_print2("doing calibration capture\n");
        cal_sv->scan_callback_fn = sv.scan_callback_fn;
        cal_sv->capture_cal = true;
    }
    scanvar_push(cal_sv);
    tell_manager(SMSG_CAL_START);
    constexpr bool force = true, do_analog = false, do_shading = true;
    const SCANERR scerr = calibrate(scanimg_only_sensor_bit, cal_sv->hw_dpi_horiz, cal_sv->cmode,
                                    force, do_analog, do_shading);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("calibration failed; DO NOT scanning\n");
        report_bad_pixels();
    }
    tell_manager(SMSG_CAL_DONE);
    scanvar *tmp_sv = scanvar_pop();
    DBG_ASSERT(tmp_sv == cal_sv);
    scanvar_delete(cal_sv);
    return scerr;
}

// --- the page

SCANERR run_pass(const scanvar &sv)
{
    SCANERR scerr = scanlib2_setup();
    if (scerr != SCANERR_NONE) {
        scanlog_print1("%s scanlib2_setup failed scerr=%d\n", who, scerr);
        return scerr;
    }
    constexpr bool count_use = true;
    scerr = cal_load_from_cache(sv.hw_dpi_horiz, sv.cmode, count_use, sv.cal_mode,
                                scanimg_only_sensor_bit);
    DBG_ASSERT_VALUE(scerr == 0, scerr);
    scerr = scanlib2_run(PIPE_FLAG_NONE);
    if (scerr != SCANERR_NONE)
        scanlog_print1("%s scanlib2_run failed scerr=%d\n", who, scerr);
    scanlib2_done();
    return scerr;
}

// The client gets its settings back before the mechanism returns.
SCANERR scan_page(scanvar *&sv)
{
    SCANERR scerr = scanmech_prepare(SCAN_TARGET_SCAN);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("%s scanmech_prepare failed scerr=%d\n", who, scerr);
        if (scerr == SCANERR_CANCELLED)
            scanmech_done(scanmech_page_failed);
        return scerr;
    }
    scerr = run_pass(*sv);
    if (scerr == SCANERR_OUT_OF_MEMORY)
        smech_keep_documents();
    if (scerr != SCANERR_NONE) {
        scanmech_done(scanmech_page_failed);
        return scerr;
    }
    scanlib_return_scanvar(sv);
    scerr = scanmech_done(scanmech_page_complete);
    if (scerr != SCANERR_NONE)
        scanlog_print1("%s scanmech_done() failed scerr=%d\n", who, scerr);
    return scerr;
}

SCANERR run(scanvar *&sv)
{
    apply_overrides(*sv);
    std::uint32_t flags = scan_get_debug_flags();
    if (flags & scanlib_test_sources) {
        SCANERR scerr = scanlib_run_test_source(flags);
        if (scerr == SCANERR_NONE)
            scanlib_return_scanvar(sv);
        return scerr;
    }
    if (SCANERR scerr = scanvar_calc_pixel_area(*sv); scerr != SCANERR_NONE)
        return scerr;
    if (SCANERR scerr = run_calibration(*sv); scerr != SCANERR_NONE)
        return scerr;
    if (sv->capture_cal || flags & SCAN_CONFIG_CALONLY) {
        scanlog_print2("only doing calibration; leave now\n");
        scanlib_return_scanvar(sv);
        return SCANERR_NONE;
    }
    if (flags & SCAN_CONFIG_NOPIE) {
        scanlog_print2("%s disabling image enhancements\n", who);
        scanvar_disable_iq(*sv);
    }
    return scan_page(sv);
}

}  // namespace

SCANERR scanlib2_setup_and_run(scanvar *&sv)
{
    scanlog_print2("%s\n", who);
    if (!scanvar_is_fit(sv))
        return SCANERR_INVALID_PARAM;
    scanvar_push(sv);
    SCANERR scerr = run(sv);
    if (scanvar_peek()) {
        scanvar *tmp_sv = scanvar_pop();
        DBG_ASSERT(tmp_sv == sv);
    }
    DBG_ASSERT_TEXT("scanvar_peek()==NULL", !scanvar_peek());
    return scerr;
}

void scanlib_cancel_self()
{
    DBG_ASSERT_TEXT("pthread_equal( pthread_self(), scantask_get_id())", scantask_is_self());
    SCANERR scerr = scantask_msg_send({.msgType = SMSG_CANCEL}, cancel_patience_usec);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}
