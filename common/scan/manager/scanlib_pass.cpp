// scanlib_pass.cpp: one pass of the sensor: a page, or some lines for the calibration.
#include "common/base/debug/assert.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/calibration/cal_run.h"
#include "common/scan/correction/pic_shading.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/manager/scanlib_parts.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"

namespace {

struct {
    bool is_running;
    scan_callback scan_callback_fn;  // the client of the running scan
    pipe_rows rows;
} scanlib;

SCANERR set_up(scanvar &sv)
{
    if (scanvar_get_pixel_area(sv).width == 0) {
        if (SCANERR scerr = scanvar_calc_pixel_area(sv); scerr != SCANERR_NONE)
            return scerr;
    }
    scanimg_open(sv.cmode, sv.hw_dpi_horiz, scanimg_only_sensor_bit);
    if (SCANERR scerr = scanimg_setup(); scerr != SCANERR_NONE) {
        scanimg_close();
        return scerr;
    }
    scanlib.rows = wrangle_pixel_area(sv);
    cal_cisx_start(sv);  // fails for a sensor that doesn't need the block, which stays in bypass
    scan_cmdq_setup();
    return SCANERR_NONE;
}

}  // namespace

void scanlib_begin_run(scan_callback client)
{
    DBG_ASSERT_TEXT("scanlib_get_callback()==NULL",
                    !scanlib.is_running && !scanlib.scan_callback_fn);
    scanlib = {.is_running = true, .scan_callback_fn = client};
}

void scanlib_end_run()
{
    scanlib = {};
}

bool scanlib_is_scanning()
{
    return scanlib.is_running;
}

SCANERR scanlib_send_client_msg(const scan_msg_t &message)
{
    DBG_ASSERT_TEXT("scan_callback_fn!=NULL", scanlib.scan_callback_fn);
    return scanlib.scan_callback_fn(message);
}

// --- setup, run, done

pipe_rows wrangle_pixel_area(scanvar &sv)
{
    scan_rectangle area = scanvar_get_pixel_area(sv);
    scanlog_print2("%s area x=%ld y=%ld width=%ld height=%ld\n", "wrangle_pixel_area", area.x,
                   area.y, area.width, area.height);
    DBG_ASSERT_TEXT("pixel_area.width > 0", area.width > 0);
    DBG_ASSERT_TEXT("pixel_area.height > 0", area.height > 0);
    auto height = static_cast<std::uint32_t>(area.height);
    if (!sv.use_pie && !sv.use_hp)
        return {height, height};
    pipe_rows rows = pipe_calc_rows(height);
    if (rows.scanner != height) {
        scanlog_print2("changing user_height_pixels from %ld to %d\n", height, rows.scanner);
        area.height = static_cast<std::int32_t>(rows.scanner);
        scanvar_set_pixel_area(sv, area);
    }
    return rows;
}

SCANERR scanlib2_setup()
{
    scanvar &sv = scanvar_current();
    scanlib_begin_run(sv.scan_callback_fn);
    SCANERR scerr = set_up(sv);
    if (scerr != SCANERR_NONE)
        scanlib_end_run();
    return scerr;
}

SCANERR scanlib2_run(std::uint32_t pipe_flags)
{
    static constexpr char who[] = "scanlib2_run";
    const scanvar &sv = scanvar_current();
    if (SCANERR scerr = scanimg_run(); scerr != SCANERR_NONE)
        return scerr;
    auto width = static_cast<std::uint32_t>(scanvar_get_pixel_area(sv).width);
    if (SCANERR scerr = pipe_start(width, scanlib.rows, pipe_flags); scerr != SCANERR_NONE) {
        scanlog_print1("%s pipe_start failed scerr=%d\n", who, scerr);
        pipe_cancel();
        scan_cmdq_close();
        return scerr;
    }
    pic_prnudsnu_set_block(0);
    pic_prnudsnu_dma_set_block(0);
    prnudsnu_sanity_check(sv.cmode);

    scan_cmdq_launch();
    SCANERR pipe_wait_scerr = pipe_wait();
    scanlog_print2("%s pipe_wait_scerr=%d\n", who, pipe_wait_scerr);
    SCANERR cmdq_wait_scerr = scan_cmdq_wait_for_ready();
    scanlog_print2("%s cmdq_wait_scerr=%d\n", who, cmdq_wait_scerr);
    scan_cmdq_close();
    return cmdq_wait_scerr != SCANERR_NONE ? cmdq_wait_scerr : pipe_wait_scerr;
}

void scanlib2_done()
{
    scanimg_stop();
    scanimg_close();
    pipe_close();
    cal_done();
    scanlib_end_run();
}
