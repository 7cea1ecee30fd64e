// scanlib_sources.cpp: what takes the sensor's place for tests.
#include "common/base/memory/memory.h"
#include "common/scan/calibration/cal_run.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/manager/fakescan.h"
#include "common/scan/manager/icefile.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/manager/scanlib_parts.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"
#include "kits/kernel/guards.h"

namespace {

icefile_image_info image_info;

// In place of a client, for a scan that a debug command started.
SCANERR discard(const scan_msg_t &message)
{
    if (message.msgType == SMSG_PLANE_DATA)
        mem_free(message.param3);
    return SCANERR_NONE;
}

// The picture enters PIC where the sensor's lines do.
SCANERR scanlib_run_from_icefile(scanvar &sv, std::uint32_t flags)
{
    pic_setup_for_scan();
    cal_pic_bypass_all();
    if (flags & SCAN_CONFIG_NOPIE) {
        scanlog_print2("%s disabling image enhancements\n", __func__);
        scanvar_disable_iq(sv);
    }
    if (SCANERR scerr = scanvar_calc_pixel_area(sv); scerr != SCANERR_NONE)
        return scerr;
    pipe_rows rows = wrangle_pixel_area(sv);
    const scan_rectangle area = scanvar_get_pixel_area(sv);
    constexpr std::int32_t beyond = 20;  // pixels that PIC's margins cut off
    icefile_set_image_info(
        {.total_rows = static_cast<std::uint32_t>(area.height),
         .pixels_per_row = static_cast<std::uint32_t>(area.x + area.width + beyond)});
    cal_cisx_start(sv);
    SCANERR scerr = pipe_start(static_cast<std::uint32_t>(area.width), rows, PIPE_FLAG_NO_CMDQ);
    if (scerr == SCANERR_NONE) {
        pic_adcnorm_set_test_input(false);  // the icetest block stands in for the sensor
        pic_wdma_start_all();
        scerr = pipe_wait();
    } else {
        scanlog_print1("%s pipe_start failed scerr=%d\n", __func__, scerr);
        pipe_cancel();
    }
    pipe_close();
    cal_done();
    icefile_set_image_info({});
    return scerr;
}

}  // namespace

SCANERR scanlib_run_test_source(std::uint32_t flags)
{
    scanvar &sv = scanvar_current();
    SCANERR scerr = SCANERR_NONE;
    if (flags & SCAN_CONFIG_ICEFILE) {
        scanlib_begin_run(sv.scan_callback_fn);
        scerr = scanlib_run_from_icefile(sv, flags);
    } else {
        scanlib_begin_run(sv.scan_callback_fn ? sv.scan_callback_fn : discard);
        // SCAN_CONFIG_PIPENET alone runs nothing, and the scan ends without a page.
        if (flags & SCAN_CONFIG_FAKESCAN)
            scerr = fakescan_run();
    }
    scanlib_end_run();
    return scerr;
}

void icefile_set_image_info(const icefile_image_info &info)
{
    scanlog_print2("%s total_rows=%d ppr=%d rpb=%d\n", __func__, info.total_rows,
                   info.pixels_per_row, info.rows_per_buffer);
    irq_guard guard;
    image_info = info;
}

icefile_image_info icefile_get_image_info()
{
    irq_guard guard;
    return image_info;
}

bool icefile_is_awaited()
{
    return icefile_get_image_info().total_rows > 0;
}
