/*
 * Runs scans for each pair of colour mode and resolution, once through scanlib2_setup_and_run()
 * and once as single steps. Each scan gets a scanvar of its own from make_scanvar(), which is
 * deleted afterwards whether the scan worked or not. The first error ends the series.
 * scantask_test_start() stands apart: it asks for a continuous scan and doesn't wait for the
 * result.
 */
#include "common/scan/debug/selftests/scanlibtest.h"

#include "common/base/debug/assert.h"
#include "common/scan/debug/scancont.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"

namespace {

// The caller owns the result and deletes it with scanvar_delete(). Null means that memory was
// short.
scanvar *make_scanvar(const char *who, scan_cmode cmode, std::uint32_t dpi,
                      const scan_rectangle &area)
{
    scanlog_print1("%s cmode=%d dpi=%d\n", who, cmode, dpi);
    scanvar *sv = cmode == SCAN_CMODE_MONO ? scanplat_new_mono_scan_scanvar()
                                           : scanplat_new_color_scan_scanvar();
    if (!sv) {
        scanlog_print1("%s unable to alloc memory\n", who);
        return nullptr;
    }
    scanvar_set_dpi(*sv, dpi);
    scanvar_set_area(*sv, area);
    return sv;
}

SCANERR scanlib2_test_simple(scan_cmode cmode, std::uint32_t dpi)
{
    scanvar *sv = make_scanvar("scanlib2_test_simple", cmode, dpi, {100, 100, 300, 300});
    if (!sv)
        return SCANERR_OUT_OF_MEMORY;
    SCANERR scerr = scanlib2_setup_and_run(sv);
    DBG_ASSERT_TEXT("sv!=NULL", sv);
    scanvar_delete(sv);
    return scerr;
}

// A scan step by step, without its calibration.
SCANERR run_steps()
{
    SCANERR scerr = scanmech_prepare(SCAN_TARGET_SCAN);
    // Nothing has been prepared, so scanmech_done() is left out. Errors after this point must not
    // return early, because the mechanism has to be finished.
    if (scerr != SCANERR_NONE) {
        scanlog_print1("scanlib2_test_direct scanmech_prepare() failed with scerr=%d\n", scerr);
        return scerr;
    }
    scerr = scanlib2_setup();
    // scanlib2_done() belongs to a setup that worked, and is called even if the run then failed.
    if (scerr == SCANERR_NONE) {
        scerr = scanlib2_run(PIPE_FLAG_NONE);
        scanlib2_done();
    }
    SCANERR done_scerr =
        scanmech_done(scerr != SCANERR_NONE ? scanmech_page_failed : scanmech_page_complete);
    // The error of the scan comes first; that of scanmech_done() is returned only if the scan
    // itself went well.
    return scerr != SCANERR_NONE ? scerr : done_scerr;
}

SCANERR scanlib2_test_direct(scan_cmode cmode, std::uint32_t dpi)
{
    scanvar *sv = make_scanvar("scanlib2_test_direct", cmode, dpi, {0, 0, 850, 300});
    if (!sv)
        return SCANERR_OUT_OF_MEMORY;
    // run_steps() takes no scanvar as an argument, so the settings are pushed for the steps to
    // find.
    scanvar_push(sv);
    SCANERR scerr = run_steps();
    // The steps must leave the stack as they found it, so the pop has to give back the same
    // scanvar before it is deleted.
    scanvar *tmp_sv = scanvar_pop();
    DBG_ASSERT(tmp_sv == sv);
    scanvar_delete(sv);
    return scerr;
}

}  // namespace

SCANERR scanlib2_test()
{
    scanlog_print1("%s start\n", __func__);
    for (scan_cmode cmode : {SCAN_CMODE_MONO, SCAN_CMODE_COLOR}) {
        for (std::uint32_t dpi : {300, 600, 1200}) {
            if (SCANERR scerr = scanlib2_test_simple(cmode, dpi); scerr != SCANERR_NONE) {
                scanlog_print1("%s scanlib2_test_simple failed scerr=%d\n", __func__, scerr);
                return scerr;
            }
            if (SCANERR scerr = scanlib2_test_direct(cmode, dpi); scerr != SCANERR_NONE) {
                scanlog_print1("%s scanlib2_test_direct failed scerr=%d\n", __func__, scerr);
                return scerr;
            }
        }
    }
    scanlog_print1("%s ran successfully\n", __func__);
    return SCANERR_NONE;
}

SCANERR scantask_test_start()
{
    scan_continuous_start(1);
    return SCANERR_NONE;
}
