#include "common/scan/calibration/cal_pass.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/sensor/scansen.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"

namespace {

SCANERR cal_kept_scan_error;

cal_error fail(SCANERR scerr)
{
    cal_kept_scan_error = scerr;
    return CALERR_PASS_FAILED;
}

struct pass_length {
    std::uint32_t dpi;
    const char *name;
    std::int32_t rows;
};
constexpr pass_length pass_lengths[] = {
    {300, "cal_max_lines_avg_300", 60},
    {600, "cal_max_lines_avg_600", 60},
    {1200, "cal_max_lines_avg_1200", 50},
};

// A mechanism that can do so moves over the whole strip, whose edges are then looked for.
bool moves_over_strip(scan_target_type target)
{
    scan_target_list list{};
    return target == SCAN_TARGET_CAL_ALT && scanmech_get_target_types(list) == SCANERR_NONE &&
           scanmech_target_list_contains(list, target);
}

// The scan data store may name another one, for trials.
scan_target_type choose_target(scan_target_type target)
{
    std::int32_t value;
    if (scands_get("cal_target_type", value) != SCANERR_NONE)
        return target;
    for (scan_target_type known : {SCAN_TARGET_CAL, SCAN_TARGET_CAL_STILL, SCAN_TARGET_CAL_ALT}) {
        if (value == known)
            return known;
    }
    return target;
}

}  // namespace

std::uint32_t cal_get_max_lines_avg(std::uint32_t dpi)
{
    auto length = std::ranges::find(pass_lengths, dpi, &pass_length::dpi);
    DBG_ASSERT_TEXT_VALUE("0", length != std::end(pass_lengths), dpi);
    std::int32_t rows;
    scands_get_or_default(length->name, rows, length->rows);
    return static_cast<std::uint32_t>(
        std::clamp<std::int32_t>(rows, cal_least_rows, cal_most_rows));
}

void cal_horizontal_setup(calibration_case &cal)
{
    scanvar &sv = scanvar_current();
    DBG_ASSERT_TEXT("!sv->use_fw_margins", !sv.use_fw_margins);
    cal.hres = sv.hw_dpi_horiz;
    cal.vres = sv.hw_dpi_vert;
    sensor_margins margins;
    SCANERR scerr = scansen_get_margins(sv.hw_dpi_horiz, margins);
    DBG_ASSERT_TEXT("retcode==0", scerr == SCANERR_NONE);
    const auto left = static_cast<std::uint32_t>(margins.left);
    auto right = static_cast<std::uint32_t>(margins.left + margins.active);
    scanlog_print2("%s left_pixel=%d right_pixel=%d\n", __func__, left, right);
    scerr =
        pic_marg_calc_fit(left, right, static_cast<std::uint32_t>(sv.pic_bpp), pic_marg_fit_down);
    DBG_ASSERT_TEXT("retcode==0", scerr == SCANERR_NONE);
    cal.pixels_to_scan = right - left;
    DBG_ASSERT_TEXT("pixel_width%8==0", cal.pixels_to_scan % 8 == 0);
    scanlog_print2("%s calibrating left=%ld right=%ld pixel_width=%ld vdpi=%d hdpi=%d\n", __func__,
                   left, right, cal.pixels_to_scan, cal.vres, cal.hres);
    scanvar_set_pixel_area(sv,
                           {.x = margins.left,
                            .y = 0,
                            .width = static_cast<std::int32_t>(cal.pixels_to_scan),
                            .height = static_cast<std::int32_t>(cal_get_max_lines_avg(cal.hres))});
}

cal_error cal_scan_lines_open(const char *who, scan_target_type target)
{
    target = choose_target(target);
    scanvar &sv = scanvar_current();
    scan_rectangle area = scanvar_get_pixel_area(sv);
    constexpr std::int32_t rows_of_strip = 300;
    area.height = moves_over_strip(target)
                      ? rows_of_strip
                      : static_cast<std::int32_t>(cal_get_max_lines_avg(sv.hw_dpi_horiz));
    scanvar_set_pixel_area(sv, area);

    SCANERR scerr = scanmech_prepare(target);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("%s scanmech prepare failed with scerr=%d\n", __func__, scerr);
        if (scerr == SCANERR_CANCELLED)
            scanmech_done(scanmech_page_failed);
    } else {
        scerr = scanlib2_setup();
        if (scerr != SCANERR_NONE) {
            scanlog_print1("%s scanlib_setup failed with scerr=%d\n", __func__, scerr);
            scanmech_done(scanmech_page_failed);
        }
    }
    if (scerr == SCANERR_NONE)
        return CALERR_NONE;
    scanlog_print1("%s scan open failed calerr=%d\n", who, CALERR_PASS_FAILED);
    return fail(scerr);
}

cal_error cal_scan_lines_run(const char *who)
{
    SCANERR scerr = scanlib2_run(PIPE_FLAG_HOLD_PIC_BUFFERS | PIPE_FLAG_ONE_BUFFER);
    if (scerr == SCANERR_NONE)
        return CALERR_NONE;
    scanlog_print1("%s scanlib run failed with scerr=%d\n", __func__, scerr);
    scanlog_print1("%s scan run failed calerr=%d\n", who, CALERR_PASS_FAILED);
    scanlib2_done();
    scanmech_done(scanmech_page_failed);
    return fail(scerr);
}

// The buffers stay on the pipeline's list, which frees them when the pass is closed.
cal_rows cal_get_pixel_buffers(scan_cmode cmode)
{
    cal_rows rows{};
    ATLISTENTRY &held = pipe_get_held_buffers();
    for (ATLISTENTRY *node = ATListHead(&held); node; node = ATListNext(&held, node)) {
        icebuf &buffer = *icebuf::of(node);
        DBG_ASSERT_TEXT("icebuf->channel < PIC_WDMA_NUM_CHANNELS",
                        buffer.channel < PIC_WDMA_NUM_CHANNELS);
        DBG_ASSERT_TEXT("icebuf->num_rows == *num_rows",
                        rows.num_rows == 0 || rows.num_rows == buffer.num_rows);
        rows.num_rows = buffer.num_rows;
        rows.ppr = buffer.bytes_per_row / 2;
        ice_dma_invalidate(buffer.data, buffer.bytes_per_row * buffer.num_rows);
        rows.samples[buffer.channel] = reinterpret_cast<std::uint16_t *>(buffer.data);
    }
    if (cmode == SCAN_CMODE_MONO)
        rows.samples[1] = rows.samples[2] = rows.samples[0];
    DBG_ASSERT_TEXT("icebuf!= NULL", rows.samples[0] && rows.samples[1] && rows.samples[2]);
    return rows;
}

cal_error cal_scan_lines_close()
{
    scanlib2_done();
    SCANERR scerr = scanmech_done(scanmech_page_complete);
    if (scerr == SCANERR_NONE)
        return CALERR_NONE;
    scanlog_print1("%s scanmech_done failed calerr=%d\n", __func__, scerr);
    return fail(scerr);
}

SCANERR cal_take_scan_error()
{
    return std::exchange(cal_kept_scan_error, SCANERR_NONE);
}
