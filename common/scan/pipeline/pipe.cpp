#include "common/scan/pipeline/pipe.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/piems_dma.h"
#include "common/scan/enhancement/piemux.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/pipeline/fw_margin.h"
#include "common/scan/pipeline/ice_filter.h"
#include "common/scan/pipeline/piehp.h"
#include "common/scan/pipeline/pipe_cutter.h"
#include "common/scan/pipeline/pipe_pages.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/pipeline/pipe_tap.h"
#include "common/scan/pipeline/pipenet.h"
#include "common/scan/support/scandbg.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"

pipe_state scanpipe;

namespace {

constexpr std::uint32_t rows_per_buffer_without_pie = 15;

ATLISTENTRY held_buffers;

// --- how many buffers

// Fewer at high resolutions, whose rows are long. Buffers for which a DMA has no descriptors wait.
// The comments give what count_buffers() makes of it by default: `base` is 10 then, and `usual` 20.
pipe_buffer_counts count_for_dpi(const scanvar &sv, int base, int usual)
{
    const int pic_all = pic_wdma_get_max_descriptors(), pic_half = pic_all / 2;
    const int pie_all = pie_ddma_max_descriptors();
    const int for_pie = std::min(usual, pie_all), few = std::min(usual, pie_all / 4);
    const int pic_few = std::min(base - 2, pic_half);
    const int many = std::max(usual, pic_half), most = std::max(usual, pic_all);
    const int up_to_half = std::min(usual, pic_half);
    if (sv.cmode == SCAN_CMODE_COLOR) {
        switch (sv.dpi) {
        case 75:
        case 150:
        case 300:
            return {.pic = many, .pie_read = many, .pie_write = up_to_half};  // 32, 32, 20
        case 600:
            return {.pic = up_to_half, .pie_read = for_pie, .pie_write = for_pie};  // 20, 16, 16
        case 1200:
            return {.pic = pic_few, .pie_read = few, .pie_write = few};  // 8, 4, 4
        default:
            return {.pic = many, .pie_read = for_pie, .pie_write = for_pie};  // 32, 16, 16
        }
    }
    switch (sv.dpi) {
    case 75:
    case 150:
    case 300:
    case 600:
        return {.pic = most, .pie_read = most, .pie_write = for_pie};  // 60, 64, 16
    case 1200:
        return {.pic = many, .pie_read = for_pie, .pie_write = for_pie};  // 32, 16, 16
    default:
        return {.pic = most, .pie_read = for_pie, .pie_write = for_pie};  // 60, 16, 16
    }
}

// How many buffers each stage gets. An enlargement takes more.
pipe_buffer_counts count_buffers(const scanvar &sv)
{
    std::int32_t base, extra, usual;
    scands_get_or_default("pipe_pic_pie_buffers", base, 10);
    scands_get_or_default("pipe_pad_buffers", extra, 10);
    // No maximum: some counts are higher.
    scands_get_or_default("pipe_max_buffers", usual, base + extra);
    pipe_buffer_counts counts = count_for_dpi(sv, base, usual);
    counts.halftone = usual;
    constexpr int spare_descriptors = 4;
    if (const int all = pic_wdma_get_max_descriptors(); counts.pic >= all)
        counts.pic = all - spare_descriptors;

    const auto times = [](const fraction &f) { return (f.numer + f.denom / 2) / f.denom; };
    const std::int32_t scale = std::max(times(sv.pie_scale.x), times(sv.pie_scale.y));
    constexpr std::int32_t enlarged = 3;
    if (scale > enlarged) {
        constexpr int limit = 32;
        counts.pic = std::min(counts.pic * scale, limit);
        counts.pie_write = std::min(counts.pie_write * scale, limit);
        scanlog_print2("bump buffers to picw=%d piew=%d\n", counts.pic, counts.pie_write);
    }
    // What a test has set may be too little.
    counts.pic = std::max(counts.pic, 2);
    return counts;
}

// --- building

pipe_stage get_last_stage(const scanvar &sv)
{
    if (sv.use_hp)
        return stage_halftone_write;
    if (sv.use_pie)
        return stage_pie_write;
    return sv.use_fw_margins ? stage_margins_write : stage_pic;
}

// Small buffers cost more messages, and the stages behind PIE take large ones.
std::uint32_t get_pic_rows_per_buffer(const scanvar &sv, std::uint32_t strip_rows)
{
    if (!sv.use_hp)
        return strip_rows;
    if (sv.sw_filter == SCAN_FILTER_NONE)
        return 2 * strip_rows;
    // Strips of 4 to 11 rows give buffers of 32 to 54. Nobody knows why the factor changes there.
    if (strip_rows <= 5)
        return 8 * strip_rows;
    if (strip_rows <= 9)
        return 6 * strip_rows;
    if (strip_rows <= 11)
        return 4 * strip_rows;
    return 2 * strip_rows;
}

SCANERR start_margins(const scanvar &sv, const pipe_image &image)
{
    const auto channels = scanpipe.stages[stage_pic].channels;
    scanpipe.stages[stage_margins_read].channels = channels;
    scanpipe.stages[stage_margins_write].channels = channels;
    fw_margin_setup(sv);
    return fw_margin_open(channels, scanpipe.pic_buffers, static_cast<std::int32_t>(image.rows),
                          scanpipe.pic_rows_per_buffer, scanpipe.pic_bytes_per_row)
               ? SCANERR_NONE
               : SCANERR_OUT_OF_MEMORY;
}

pic_ppr_calc calc_pic_widths(const scanvar &sv, std::uint32_t pixels_per_row)
{
    pic_ppr_calc widths{};
    widths.use_margins = true;
    widths.use_hscale = sv.use_pic_scale;
    pic_calc_pixels_per_row(sv, widths, pixels_per_row);
    return widths;
}

SCANERR start_stages(std::uint32_t pixels_per_row, const pipe_rows &rows, bool one_buffer,
                     pipe_image &image)
{
    const scanvar &sv = scanvar_current();
    const bool use_pie = sv.use_pie || sv.use_hp;
    scanlog_print2("%s ppr=%d ser=%d per=%d\n",
                   sv.use_hp    ? "pipe_start_pic_pie_hp"
                   : sv.use_pie ? "pipe_start_pic_and_pie_only"
                                : "pipe_start_pic_only",
                   pixels_per_row, rows.scanner, rows.pie);
    pipe_buffer_counts buffers = count_buffers(sv);
    std::uint32_t rows_per_buffer = one_buffer ? rows.scanner : rows_per_buffer_without_pie;
    pie_scale scale{};
    pie_strip strip{};
    if (use_pie) {
        pie_reset();
        scale = pipe_get_scale(sv);
        strip = pipe_get_strip(sv, scale);
        rows_per_buffer = get_pic_rows_per_buffer(sv, static_cast<std::uint32_t>(strip.rdma_in));
    } else if (one_buffer) {
        buffers.pic = 1;
    }

    const pic_ppr_calc widths = calc_pic_widths(sv, pixels_per_row);
    image = {.rows = rows.scanner,
             .pixels = widths.pic_pixels_per_row_out,
             .client_pixels = widths.pic_pixels_per_row_out,
             .bits_per_pixel = static_cast<std::uint32_t>(sv.pic_bpp),
             .type = sv.cmode == SCAN_CMODE_COLOR ? SCAN_DATA_TYPE_PLANAR : SCAN_DATA_TYPE_MONO};
    if (!scanpipe.netread) {
        if (SCANERR scerr = pipe_start_pic(widths, rows.scanner, rows_per_buffer, buffers.pic);
            scerr != SCANERR_NONE)
            return scerr;
        image.rows_per_buffer = scanpipe.pic_rows_per_buffer;
        if (sv.use_fw_margins) {
            if (SCANERR scerr = start_margins(sv, image); scerr != SCANERR_NONE)
                return scerr;
        }
    }
    if (!use_pie)
        return SCANERR_NONE;
    const std::uint32_t bytes_in = image.pixels * image.bits_per_pixel / 8;
    if (SCANERR scerr = pipe_start_pie(buffers, rows.pie, strip, scale, image);
        scerr != SCANERR_NONE || !scanpipe.netread)
        return scerr;
    return pipenet_open(scanpipe.stages[stage_pie_read].channels, rows.scanner,
                        static_cast<std::uint32_t>(strip.rdma_in), bytes_in);
}

void open_cutter(const pipe_image &image)
{
    constexpr std::uint8_t front = 0;  // the only sensor's side
    const auto channels = scanpipe.stages[scanpipe.last_stage].channels;
    pipe_cutter_open(front, channels, image.rows, pipe_send_cut_rows,
                     [](icebuf *&buffer) { pipe_recycle(scanpipe.last_stage, buffer); });
    pipe_tap_open(PIPETAP_CUTTER, channels,
                  {.type = image.type,
                   .pixels = image.client_pixels,
                   .padded_pixels = image.pixels,
                   .rows = image.rows,
                   .bits_per_pixel = image.bits_per_pixel});
}

void reset_state(const pipe_rows &rows, std::uint32_t flags)
{
    const scanvar &sv = scanvar_current();
    scanpipe = {.client_present = sv.scan_callback_fn != nullptr,
                .hold_pic_buffers = (flags & PIPE_FLAG_HOLD_PIC_BUFFERS) != 0,
                .netread = (flags & PIPE_FLAG_NETREAD) != 0,
                .no_cmdq = (flags & (PIPE_FLAG_NO_CMDQ | PIPE_FLAG_NETREAD)) != 0,
                .use_cutter =
                    sv.doc_src != SCAN_DOC_FLATBED && !(flags & PIPE_FLAG_HOLD_PIC_BUFFERS),
                .last_stage = get_last_stage(sv),
                .expected_rows = rows.scanner};
    if (sv.sw_filter == SCAN_FILTER_AFTER_PIE && (sv.use_pie || sv.use_hp))
        scanpipe.stages[stage_filter].channels = pipe_channels(1);
}

}  // namespace

std::span<const std::uint8_t> pipe_channels(unsigned count)
{
    static constexpr std::uint8_t all[pipe_most_channels] = {0, 1, 2, 3, 4, 5};
    return std::span{all}.first(count);
}

int pipe_count_held_buffers(pipe_stage stage, std::uint32_t rows_per_buffer)
{
    if (!scanpipe.use_cutter || stage != scanpipe.last_stage)
        return 0;
    // It lets one go when it has more rows than these, and keeps the last one of the page.
    const std::uint32_t buffers = pipe_cutter_reserve_rows / rows_per_buffer + 2;
    scanlog_print2("calc_extra_buffers_for_pipecut pipecutter requires rows=%d so increase buffers "
                   "of rows=%d by buffers=%d\n",
                   pipe_cutter_reserve_rows, rows_per_buffer, buffers);
    return static_cast<int>(buffers);
}

SCANERR pipe_onetime_init()
{
    scanlog_print2("%s\n", __func__);
    pie_rdma_onetime_init();
    pie_wdma_onetime_init();
    piems_rdma_init();
    piems_wdma_init();
    piemux_onetime_init();
    fw_margin_onetime_init();
    piehp_onetime_init();
    ATInitList(&held_buffers);
    scandbg_register_user_debug(SCAN_DBGMSG_SET_IP,
                                [](std::uint32_t, std::uint32_t address, void *) {
                                    scanlog_print1("setting debug IP address to 0x%x\n", address);
                                    pipe_tap_set_address(address);
                                    return SCANERR_NONE;
                                });
    return SCANERR_NONE;
}

SCANERR pipe_start(std::uint32_t pixels_per_row, const pipe_rows &rows, std::uint32_t flags)
{
    scanlog_print2("%s ppr=%d ser=%d per=%d flags=0x%x\n", __func__, pixels_per_row, rows.scanner,
                   rows.pie, flags);
    reset_state(rows, flags);
    pic_interrupt_disable();
    pie_interrupt_disable();
    pipe_image image;
    if (SCANERR scerr =
            start_stages(pixels_per_row, rows, (flags & PIPE_FLAG_ONE_BUFFER) != 0, image);
        scerr != SCANERR_NONE)
        return scerr;
    scanpipe.last_rows_per_buffer = image.rows_per_buffer;
    scanpipe.final_width = image.pixels * image.bits_per_pixel / 8;
    scanpipe.final_height = image.rows;
    if (scanpipe.client_present)
        scanlib_msg_scan_size({.padded_pixels = image.pixels,
                               .pixels = image.client_pixels,
                               .rows = image.rows,
                               .bits_per_pixel = image.bits_per_pixel});
    if (scanpipe.use_cutter)
        open_cutter(image);
    pic_interrupt_enable();
    pie_interrupt_enable();
    return SCANERR_NONE;
}

void pipe_close()
{
    pipe_tap_close();
    pic_interrupt_disable();
    pie_interrupt_disable();
    if (scanpipe.has(stage_pic))
        pipe_finish_pic();
    if (scanpipe.has(stage_margins_read))
        row_stage_close(fw_margin);
    if (scanpipe.has(stage_pie_write))
        pipe_finish_pie();
    if (scanpipe.has(stage_halftone_read))
        row_stage_close(piehp);
    if (scanpipe.has(stage_filter))
        ice_filter_close();
    if (scanpipe.netread)
        pipenet_close();
    if (scanpipe.use_cutter)
        pipe_cutter_close();
    icebuf_free_all(held_buffers);
    scanpipe = {};
}

bool pipe_has_all_sheets()
{
    return scanpipe.feeder_is_empty;
}

ATLISTENTRY &pipe_get_held_buffers()
{
    return held_buffers;
}
