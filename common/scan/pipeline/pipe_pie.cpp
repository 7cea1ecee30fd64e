// pipe_pie.cpp: PIE, and the stages of software behind it.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/piems_dma.h"
#include "common/scan/enhancement/piemux.h"
#include "common/scan/pipeline/ice_filter.h"
#include "common/scan/pipeline/piehp.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/pipeline/pipe_tap.h"
#include "common/scan/support/scanlog.h"

namespace {

// --- the width of the rows that PIE writes

struct pie_width {
    pie_row row;
    std::int32_t extra_pad;
    std::int32_t client_pixels;
};

// Widens or narrows the rows that PIE writes to `pixels`, in whole units of its DMA.
void pad(pie_width &width, std::int32_t pixels, const scanvar &sv, const pie_scale &scale)
{
    width.extra_pad += pixels - width.row.pixels_out;
    pie_xy_calc_row(width.row.pixels_in, sv.pic_bpp, sv.pieout, &scale, width.extra_pad,
                    sv.xy_scaler_mode, &width.row);
    width.client_pixels = std::min(width.client_pixels, width.row.pixels_out);
}

pie_width calc_width(std::uint32_t pixels_in, const scanvar &sv, const pie_scale &scale)
{
    pie_width width{};
    pie_xy_calc_row(static_cast<std::int32_t>(pixels_in), sv.pic_bpp, sv.pieout, &scale, 0,
                    sv.xy_scaler_mode, &width.row);
    width.client_pixels =
        std::min(static_cast<std::int32_t>(std::int64_t{pixels_in} * scale.x_numer / scale.x_denom),
                 width.row.pixels_out);
    if (sv.use_hp)
        return width;

    if (width.row.pixels_out < sv.pie_min_pixels) {
        pad(width, sv.pie_min_pixels, sv, scale);
        width.client_pixels = width.row.pixels_out;
        scanlog_print2("pie padding output of %d by %d to fit scaled into upper left\n",
                       width.row.pixels_out, width.extra_pad);
    }
    if (const std::int32_t align = sv.pie_row_align_bytes;
        align > 0 && width.row.bytes_out % align != 0) {
        // A multiple of `align` pixels has a multiple of `align` bytes.
        pad(width, (width.row.pixels_out + align - 1) / align * align, sv, scale);
        scanlog_print2("adjusting pie row extra pad to modulo=%d pad=%d pout=%d\n", align,
                       width.extra_pad, width.row.pixels_out);
    }
    return width;
}

// --- PIE's DMA

SCANERR open_read_side(const scanvar &sv, const pie_strip &strip, const pie_scale &scale,
                       const pie_row &row, int buffers, std::int32_t rows)
{
    const bool is_color = sv.cmode == SCAN_CMODE_COLOR;
    const auto channels = pipe_channels(is_color ? PIE_RDMA_NUM_CHANNELS : 1);
    if (piems_rdma_open(channels, buffers, rows, static_cast<std::uint32_t>(row.bytes_in),
                        strip.rdma_in) <= 0)
        return SCANERR_OUT_OF_MEMORY;
    scanpipe.stages[stage_pie_read].channels = channels;
    pie_pogo_config(sv.pic_bpp, is_color ? PIE_PIXEL_PLANE : PIE_PIXEL_MONO);
    pie_set_up_strips(strip, scale);
    if (scanpipe.use_cutter)
        piems_rdma_run_forever();
    for (std::uint8_t channel : channels)
        pie_rdma_channel_enable(channel);
    return SCANERR_NONE;
}

std::uint32_t get_rows_per_buffer(const scanvar &sv, std::int32_t strip_rows)
{
    // The copier wants few large buffers.
    constexpr std::uint32_t copy_rows = 64;
    if (sv.job_type == ejob_Copy || sv.job_type == ejob_ID_Copy) {
        scanlog_print2("pie_start set copy_rows to 64!!!\n");
        return copy_rows;
    }
    const std::int32_t least = std::max(sv.pie_min_rows_per_buffer, 1);
    return static_cast<std::uint32_t>((least + strip_rows - 1) / strip_rows * strip_rows);
}

// A strip's rows stay together, and an interpolated strip has fewer than its buffer has room for.
// Returns what a buffer holds at least.
std::uint32_t get_least_rows(const pie_strip &strip, const pie_scale &scale, int mode,
                             std::uint32_t rows_per_buffer)
{
    // A lower strip that comes more rarely doesn't matter: the stage has spare buffers.
    constexpr int strips = 100;
    pie_strip_predictor predictor;
    pie_strip_predictor_init(&predictor, strip.xy_in, scale.y_numer, scale.y_denom, scale.y_scale,
                             mode);
    std::int32_t least = strip.wdma_out;
    for (int i = 0; i < strips; ++i) {
        std::int32_t bounds[STRIP_BOUNDS];
        const std::int32_t first = predictor.next_write_row;
        pie_strip_predictor_next(&predictor, bounds);
        least = std::clamp(predictor.next_write_row - first, 1, least);
    }
    return rows_per_buffer / static_cast<std::uint32_t>(strip.wdma_out) *
           static_cast<std::uint32_t>(least);
}

SCANERR open_write_side(const scanvar &sv, const pie_strip &strip, const pie_scale &scale,
                        const pie_row &row, int buffers, std::int32_t rows,
                        std::uint32_t rows_per_buffer)
{
    const auto channels = pipe_channels(PIE_WDMA_NUM_CHANNELS);
    const auto bytes_out = static_cast<std::uint32_t>(row.bytes_out);
    if (piems_wdma_open(channels, buffers, rows, bytes_out, strip.wdma_out) <= 0)
        return SCANERR_OUT_OF_MEMORY;
    scanpipe.stages[stage_pie_write].channels = channels;
    pie_depogo_config(sv.pieout, static_cast<std::uint32_t>(strip.wdma_out),
                      static_cast<std::uint32_t>(row.pixels_out));
    pie_depogo_set_scaled(scale.y_numer != scale.y_denom ||
                          sv.xy_scaler_mode == PIE_XY_SCALER_LINEAR);
    if (piems_wdma_setup_buffers(0, buffers, rows_per_buffer, bytes_out) < 1)
        return SCANERR_OUT_OF_MEMORY;
    piems_wdma_set_scaler_strip(strip.xy_in, scale.y_numer, scale.y_denom, scale.y_scale);
    if (scanpipe.use_cutter)
        piems_wdma_run_forever();
    pie_wdma_channel_enable(0);
    piems_wdma_launch(0);
    return SCANERR_NONE;
}

// --- halftones

// The printer takes rows of at least 2 inches, and at most its own width.
piehp_row calc_halftone_row(const scanvar &sv, std::int32_t pixels)
{
    const std::int32_t narrowest = sv.dpi == 300 ? 600 : 1200;
    const std::int32_t widest = sv.dpi == 300 ? 2496 : 4992;
    const std::int32_t times = sv.hp_horiz_rep ? 2 : 1;
    return piehp_calc_row(std::clamp(pixels, narrowest / times, widest / times), sv.hp_bpp,
                          sv.hp_horiz_rep);
}

SCANERR start_halftone(const scanvar &sv, const piehp_row &row, int buffers, pipe_image &image)
{
    scanlog_print2("hp_start total_rows=%d pin=%d pout=%d bin=%d bout=%d ss=%d bpp=%d\n",
                   image.rows, row.pixels_in, row.pixels_out, row.bytes_in, row.bytes_out,
                   image.rows_per_buffer, sv.hp_bpp);
    buffers += pipe_count_held_buffers(stage_halftone_write, image.rows_per_buffer);
    const auto channels = pipe_channels(1);
    // What a failed start has opened is closed too.
    scanpipe.stages[stage_halftone_read].channels = channels;
    scanpipe.stages[stage_halftone_write].channels = channels;
    if (!piehp_open(sv, row, buffers, static_cast<std::int32_t>(image.rows), image.rows_per_buffer))
        return SCANERR_OUT_OF_MEMORY;
    image.pixels = image.client_pixels = static_cast<std::uint32_t>(row.pixels_out);
    image.bits_per_pixel = sv.hp_bpp;
    image.type = scanvar_get_data_type(sv);
    pipe_tap_open(PIPETAP_HP, channels,
                  {.type = image.type,
                   .pixels = image.pixels,
                   .padded_pixels = image.pixels,
                   .rows = image.rows,
                   .bits_per_pixel = image.bits_per_pixel});
    return SCANERR_NONE;
}

}  // namespace

SCANERR pipe_start_pie(const pipe_buffer_counts &buffers, std::uint32_t expected_rows,
                       const pie_strip &strip, const pie_scale &scale, pipe_image &image)
{
    const scanvar &sv = scanvar_current();
    scanlog_print2("pie_start\n");
    pie_width width = calc_width(image.pixels, sv, scale);
    piehp_row halftone_row{};
    if (sv.use_hp) {
        halftone_row = calc_halftone_row(sv, width.row.pixels_out);
        scanlog_print2("PIEHP row: pin=%d pout=%d bin=%d bout=%d\n", halftone_row.pixels_in,
                       halftone_row.pixels_out, halftone_row.bytes_in, halftone_row.bytes_out);
        pad(width, halftone_row.pixels_in, sv, scale);
        DBG_ASSERT_TEXT("pie_row.pixels_out==piehp_row.pixels_in",
                        width.row.pixels_out == halftone_row.pixels_in);
    }
    const pie_row &row = width.row;
    scanlog_print2("PIE row: pin=%d pout=%d bin=%d bout=%d\n", row.pixels_in, row.pixels_out,
                   row.bytes_in, row.bytes_out);
    const auto rows = static_cast<std::int32_t>(expected_rows);
    pie_set_up_stages(sv, strip, static_cast<std::uint32_t>(row.pixels_in));
    std::int32_t pixels_out, rows_out;
    pie_xy_scale(&scale, row.pixels_in, strip.xy_in, rows, width.extra_pad, sv.xy_scaler_mode,
                 &pixels_out, strip.wdma_out, &rows_out);
    DBG_ASSERT_TEXT("pixels_out==row->pixels_out", pixels_out == row.pixels_out);
    scanlog_print2("PIE rows in=%d rows out=%d\n", rows, rows_out);

    piems_dma_open_bank(0);
    // From here on pipe_close() closes PIE, also when the rest of the start fails.
    scanpipe.stages[stage_pie_write].channels = pipe_channels(1);
    if (SCANERR scerr = open_read_side(sv, strip, scale, row, buffers.pie_read, rows);
        scerr != SCANERR_NONE)
        return scerr;
    const std::uint32_t rows_per_buffer = get_rows_per_buffer(sv, strip.wdma_out);
    const int held =
        pipe_count_held_buffers(stage_pie_write,
                                get_least_rows(strip, scale, sv.xy_scaler_mode, rows_per_buffer)) +
        (scanpipe.has(stage_filter) ? ice_filter_held_buffers : 0);
    if (SCANERR scerr =
            open_write_side(sv, strip, scale, row, buffers.pie_write + held, rows, rows_per_buffer);
        scerr != SCANERR_NONE)
        return scerr;
    if (scanpipe.has(stage_filter))
        ice_filter_open();
    pie_clear_int_counts();

    image = {.rows = static_cast<std::uint32_t>(rows_out),
             .pixels = static_cast<std::uint32_t>(pixels_out),
             .client_pixels = static_cast<std::uint32_t>(width.client_pixels),
             .bits_per_pixel = pie_bits_per_pixel(sv.pieout),
             .rows_per_buffer = rows_per_buffer,
             .type = pie_pieout_to_dtype(sv.pieout)};
    pipe_tap_open(PIPETAP_PIE, scanpipe.stages[stage_pie_write].channels,
                  {.type = image.type,
                   .pixels = image.pixels,
                   .padded_pixels = image.pixels,
                   .rows = image.rows,
                   .bits_per_pixel = image.bits_per_pixel});
    return sv.use_hp ? start_halftone(sv, halftone_row, buffers.halftone, image) : SCANERR_NONE;
}

void pipe_finish_pie()
{
    scanlog_print2("pie_done\n");
    for (std::uint8_t channel : scanpipe.stages[stage_pie_read].channels)
        pie_rdma_channel_disable(channel);
    for (std::uint8_t channel : scanpipe.stages[stage_pie_write].channels)
        pie_wdma_channel_disable(channel);
    piems_rdma_sanity();
    piems_wdma_sanity();
    piems_rdma_close();
    piems_wdma_close();
    piems_dma_close_bank(0);
}
