// Times an A4 page on its way through PIE, all stages of a usual scan on, strip by strip.
#include <benchmark/benchmark.h>

#include "common/base/memory/memory.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/quality/class_table.h"
#include "common/scan/quality/tables.h"
#include "kits/board/bus.h"
#include "testing/bare_board.h"

namespace {

// A colour page reads three planes through channels 0 to 2. Grey reads through channel 0 alone,
// and both write through channel 0.
constexpr std::uint8_t channels[] = {0, 1, 2};
// Channels that have completed the current strip. The callback raises it and the strip loop waits
// on it.
int finished;

void count_finished(std::uint8_t)
{
    ++finished;
}

void write_matrix(std::uint32_t address, const scan_matrix &matrix)
{
    for (std::int32_t factor : matrix) {
        bus_write32(address, static_cast<std::uint32_t>(factor));
        address += 4;
    }
}

// Must follow pie_onetime_init(), whose reset would clear all that is loaded here.
void set_up_stages(bool color)
{
    std::uint32_t curve[PIE_CSC_RGB_LUT_SIZE];
    // A straight line from 8 to 10 bits: 128 becomes 512. The last entry, for values above the
    // table, would be 1024 and is held at 1023 to fit 10 bits.
    for (std::uint32_t i = 0; i < std::size(curve); ++i)
        curve[i] = std::min(4 * i, 1023u);
    for (int lut : {PIE_CSC_RED_LUT, PIE_CSC_GREEN_LUT, PIE_CSC_BLUE_LUT})
        pie_csc_set_lut(curve, lut);
    std::uint32_t tones[PIE_TCNS_LUT_SIZE];
    for (std::uint32_t i = 0; i < std::size(tones); ++i) {
        // Four neighbouring entries share a level, so 4 to 7 all give 1. The same level goes into
        // the fields for Y, Cb and Cr.
        const std::uint32_t level = i / 4;
        tones[i] = level << tones_y_bit | level << tones_cb_bit | level << tones_cr_bit;
    }
    pie_tcns_set_lut(tones);
    write_matrix(PIE_CSC_RGB_MATRIX, quality_class::unit_matrix);
    write_matrix(PIE_CSC_ESR_MATRIX, quality_class::rgb_to_ycc);
    write_matrix(PIE_CSC_YCC_MATRIX, quality_class::ycc_to_rgb);
    // 0 ends a stage's bypass. Grey has no use for YCC.
    const std::uint32_t ycc_bypass = color ? 0 : pie_bypass;
    bus_write32(PIE_CSC_RGB_CCR, 0);
    bus_write32(PIE_CSC_ESR_CCR, ycc_bypass);
    bus_write32(PIE_CSC_YCC_CCR, ycc_bypass);
    bus_write32(PIE_TCNS_CR, 0);
    constexpr std::uint32_t gain = 0xF0;  // -16: half of the filter's effect
    constexpr std::uint32_t smoothing = gain << gains_y_bit | gain << gains_chroma_bit;
    for (std::uint32_t i = 0; i < PIE_FILTER_LUT_SIZE; ++i)
        bus_write32(PIE_FILTER_LUT + 4 * i, smoothing);
    bus_write32(PIE_FILTER_SCR2, 0);
    // 16 bits per pixel enter, which is why a row takes width * 2 bytes in page().
    pie_pogo_config(16, color ? PIE_PIXEL_PLANE : PIE_PIXEL_MONO);
}

void page(benchmark::State &state)
{
    const auto width = static_cast<std::uint32_t>(state.range(0));
    const bool color = state.range(1);
    // The proportions of A4. Multiplying first matters, as 297 / 210 alone would be 1 in integers:
    // 2496 pixels give 3530 rows.
    const std::uint32_t rows = width * 297 / 210;
    const std::uint32_t rows_out = PIE_WDMA_MAX_ROWS;  // of a strip
    // The filter uses up pie_filter_rows rows of each strip, so that many more are read than
    // written.
    const std::uint32_t rows_in = rows_out + pie_filter_rows;

    pie_onetime_init();
    set_up_stages(color);
    pie_scale scale{1, 1, 1, 1};
    pie_xy_calc_scale(&scale, PIE_XY_SCALER_RAPR);
    constexpr std::int32_t extra_pad = 0;
    std::int32_t pixels_out, page_rows_out;
    pie_xy_scale(&scale, static_cast<std::int32_t>(width), rows_out,
                 static_cast<std::int32_t>(rows), extra_pad, PIE_XY_SCALER_RAPR, &pixels_out,
                 rows_out, &page_rows_out);
    const scan_pieout pieout = color ? PIE_PIXEL_RGB : PIE_PIXEL_MONO;
    pie_depogo_config(pieout, rows_out, static_cast<std::uint32_t>(pixels_out));

    // Output needs one channel even in colour, because PIE_PIXEL_RGB packs the three colours into
    // 3 bytes per pixel.
    std::span in{channels, color ? 3u : 1u}, out{channels, 1};
    pie_rdma_open_channels(in, count_finished);
    pie_wdma_open_channels(out, count_finished);
    const std::uint32_t bytes_in = width * 2;
    const std::uint32_t bytes_out =
        static_cast<std::uint32_t>(pixels_out) * pie_bytes_per_pixel(pieout);
    // The buffers hold one strip and serve for the whole page. What the pixels contain is left
    // open, since only the time counts.
    void *from = mem_malloc_for_dma(nullptr, rows_in * bytes_in);
    void *to = mem_malloc_for_dma(nullptr, rows_out * bytes_out);
    for (std::uint8_t channel : in)
        pie_rdma_channel_enable(channel);
    pie_wdma_channel_enable(0);

    for (auto _ : state) {
        // The last strip is moved in full even if fewer rows remain, so the work is rounded up to
        // whole strips.
        for (std::uint32_t y = 0; y < rows; y += rows_out) {
            // Cleared before any channel starts, or an early completion would be lost and the wait
            // below would never end.
            finished = 0;
            for (std::uint8_t channel : in) {
                pie_rdma_channel_load2(channel, bus_address(from), rows_in, 0, 0, bytes_in);
                pie_rdma_channel_start(channel);
            }
            pie_wdma_channel_load(0, bus_address(to), rows_out, bytes_out);
            pie_wdma_channel_start(0);
            // All read channels and the write channel must complete, 4 in colour and 2 in grey,
            // before the buffers are used again.
            while (finished < static_cast<int>(in.size()) + 1)
                cpu_relax();
        }
    }
    // Channels are disabled and closed before the memory goes back, so that no transfer can reach
    // freed buffers.
    for (std::uint8_t channel : in)
        pie_rdma_channel_disable(channel);
    pie_wdma_channel_disable(0);
    pie_rdma_close_channels();
    pie_wdma_close_channels();
    mem_free(from);
    mem_free(to);
    pie_cleanup();
}

// Across the 210 mm of A4, these widths come to about 300 and 600 dots per inch.
BENCHMARK(page)
    ->ArgNames({"pixels", "colour"})
    ->Args({2496, 0})
    ->Args({2496, 1})
    ->Args({4992, 0})
    ->Args({4992, 1})
    ->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char **argv)
{
    benchmark::Initialize(&argc, argv);
    // The benchmarks access PIE's registers, so the board has to be up before they run.
    start_bare_board();
    benchmark::RunSpecifiedBenchmarks();
}
