// pipe_pic.cpp: the first stage: PIC cuts the sensor's lines to the scan's area, and writes them to
// memory as far as the command queue has asked for them.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/enhancement/piems_dma.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/pipeline/pipe_tap.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/sensor/scansen.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"

namespace {

void set_normaliser(const scanvar &sv)
{
    scan_sensor_conf conf;
    scansen_get_sensor_conf(scanimg_only_sensor, sv.cmode, sv.hw_dpi_horiz, conf);
    if (!conf.plain_samples)
        pic_adcnorm_set_input_flag(true);
}

void set_scaler(const pic_ppr_calc &widths)
{
    pic_hs_set_bypass(true);
    if (!widths.use_hscale)
        return;
    pic_hs_set_scale(pic_hs_calc_scale(widths.hscale_in, widths.hscale_out));
    pic_hs_set_bypass(false);
}

void pic_margin_setup(const scanvar &sv)
{
    const auto left = static_cast<std::uint32_t>(sv.scan_area_pixels.x);
    const auto right = left + static_cast<std::uint32_t>(sv.scan_area_pixels.width) - 1;
    scanlog_print2("%s svid=%d\n", __func__, sv.id);
    pic_marg_set_left(left);
    pic_marg_set_right(right);
    pic_marg_set_bypass(false);
    scanlog_print2("%s left=%d right=%d\n", __func__, left, right);
    // A picture from a test source brings its own width.
    if (!scanpipe.no_cmdq)
        DBG_ASSERT_TEXT_VALUE("pic_right_margin < scanx", right < scanimg_get_scanx(), right);
}

void set_line_reverse(const scanvar &sv)
{
    std::int32_t reverse = sv.line_rev;
    scands_get("pic_line_rev", reverse);
    pic_wdma_set_line_reverse(reverse != 0);
}

void set_tone_table(const scanvar &sv)
{
    pic_bdr_set_bypass(true);
    if (sv.pic_bdr_enable && sv.pic_bdr_lut.data)
        pic_bdr_load(sv.pic_bdr_lut.entries());
}

// Drops buffers that the rows wouldn't fill; but the rows of a feeder scan have no end. Otherwise
// there must be room for the mechanism's water marks, beside the buffers that PIE keeps: with less,
// a scan neither begins nor goes on after a pause.
int fit_buffers(std::uint32_t rows, std::uint32_t rows_per_buffer, int buffers)
{
    const auto all = static_cast<int>((rows + rows_per_buffer - 1) / rows_per_buffer);
    if (all < buffers && !scanpipe.use_cutter) {
        scanlog_print2("pic_start dropping buffer count to pbc=%d\n", all);
        return all;
    }
    const scan_mech &mech = scanmech_get();
    const std::uint32_t mark = std::max(mech.low_water_rows, mech.high_water_rows);
    const bool feeds_pie = scanpipe.last_stage >= stage_pie_write;
    const int least = static_cast<int>((mark + rows_per_buffer - 1) / rows_per_buffer) +
                      (feeds_pie ? PIEMS_RDMA_KEPT_BUFFERS : 0);
    if (buffers > 1 && buffers < least) {
        buffers = least;
        scanlog_print2("pic_start change buffer count to pbc=%d for high water\n", buffers);
    }
    return buffers;
}

SCANERR open_channels(std::span<const std::uint8_t> channels, std::uint32_t rows,
                      std::uint32_t rows_per_buffer, int buffers)
{
    ice_dma_mm &mm = pic_wdma_get_manager();
    const std::uint32_t bytes_per_row = scanpipe.pic_bytes_per_row;
    if (pic_wdma_open(channels, buffers, static_cast<std::int32_t>(rows), bytes_per_row) <= 0)
        return SCANERR_OUT_OF_MEMORY;
    scanpipe.stages[stage_pic].channels = channels;
    if (scanpipe.use_cutter) {
        scan_cmdq_run_forever();
        ice_dma_run_forever(mm);
    }
    for (std::uint8_t channel : channels) {
        const int accepted =
            ice_dma_setup_buffers(mm, channel, buffers, rows_per_buffer, bytes_per_row);
        if (accepted <= 0)
            return SCANERR_OUT_OF_MEMORY;
        for (int i = 0; i < accepted; ++i)
            pipe_add_cmdq_rows(channel);
    }
    for (std::uint8_t channel : channels)
        pic_wdma_channel_enable(channel);
    for (std::uint8_t channel : channels)
        ice_dma_launch(mm, channel);
    return SCANERR_NONE;
}

}  // namespace

SCANERR pipe_start_pic(const pic_ppr_calc &widths, std::uint32_t rows,
                       std::uint32_t rows_per_buffer, int buffers)
{
    const scanvar &sv = scanvar_current();
    const std::uint32_t pixels = widths.pic_pixels_per_row_out;
    const auto bits_per_pixel = static_cast<std::uint32_t>(sv.pic_bpp);
    constexpr std::uint32_t small_buffer = 5;  // in rows; each buffer costs an interrupt
    if (rows_per_buffer <= small_buffer)
        rows_per_buffer *= 4;
    scanlog_print2("pic_start trp=%d ppr=%d rpb=%d pbc=%d\n", rows, pixels, rows_per_buffer,
                   buffers);

    set_normaliser(sv);
    set_scaler(widths);
    pic_margin_setup(sv);
    pic_wdma_set_output_mode(pic_wdma_to_memory);  // self-tests discard the rows
    pic_wdma_set_bpp(bits_per_pixel);
    set_line_reverse(sv);
    set_tone_table(sv);

    scanpipe.pic_rows_per_buffer = rows_per_buffer;
    scanpipe.pic_bytes_per_row = pixels * bits_per_pixel / 8;
    DBG_ASSERT_TEXT_VALUE("pic_bytes_per_row % ICE_DMA_BYTE_ALIGN == 0",
                          ICE_DMA_IS_ALIGNED(scanpipe.pic_bytes_per_row),
                          scanpipe.pic_bytes_per_row);
    const bool is_color = sv.cmode == SCAN_CMODE_COLOR;
    const auto channels = pipe_channels(is_color ? PIC_WDMA_NUM_CHANNELS : 1);
    if (!scanpipe.no_cmdq) {
        if (SCANERR scerr = scan_cmdq_open(channels, rows); scerr != SCANERR_NONE)
            return scerr;
    }
    buffers = fit_buffers(rows, rows_per_buffer, buffers) +
              pipe_count_held_buffers(stage_pic, rows_per_buffer);
    scanpipe.pic_buffers = std::min(buffers, scan_cmdq_most_buffers);
    if (SCANERR scerr = open_channels(channels, rows, rows_per_buffer, scanpipe.pic_buffers);
        scerr != SCANERR_NONE)
        return scerr;
    pic_clear_interrupt_stats();
    pipe_tap_open(PIPETAP_PIC, channels,
                  {.type = is_color ? SCAN_DATA_TYPE_PLANAR : SCAN_DATA_TYPE_MONO,
                   .pixels = pixels,
                   .padded_pixels = pixels,
                   .rows = rows,
                   .bits_per_pixel = bits_per_pixel});
    return SCANERR_NONE;
}

void pipe_finish_pic()
{
    pic_bdr_set_bypass(true);
    for (std::uint8_t channel : scanpipe.stages[stage_pic].channels)
        pic_wdma_channel_disable(channel);
    pic_wdma_sanity();
    pic_wdma_close();
}
