// Times an A4 page on its way through PIE, all stages of a usual scan on, strip by strip.
#include <benchmark/benchmark.h>

#include "common/base/memory/memory.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/pie_driver.h"
#include "common/scan/enhancement/pie_scale.h"
#include "kits/board/bus.h"
#include "testing/bare_board.h"

namespace {

constexpr std::uint8_t channels[] = {0, 1, 2};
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

void set_up_stages(bool color)
{
    std::uint32_t curve[PIE_CSC_RGB_LUT_SIZE];
    for (std::uint32_t i = 0; i < std::size(curve); ++i)
        curve[i] = std::min(4 * i, 1023u);
    for (int lut : {PIE_CSC_RED_LUT, PIE_CSC_GREEN_LUT, PIE_CSC_BLUE_LUT})
        pie_csc_set_lut(curve, lut);
    std::uint32_t tones[PIE_TCNS_LUT_SIZE];
    for (std::uint32_t i = 0; i < std::size(tones); ++i)
        tones[i] = i / 4 * 0x400801;  // the same level for Y, Cr and Cb
    pie_tcns_set_lut(tones);
    // The unit matrix, and then JPEG's YCC and back. The last two have 12 bits behind the point and
    // two before it: 15693 is -691 / 4096.
    write_matrix(PIE_CSC_RGB_MATRIX, {16384, 0, 0, 0, 16384, 0, 0, 0, 16384});
    write_matrix(PIE_CSC_ESR_MATRIX, {1225, 2404, 467, 15693, 15027, 2048, 2048, 14669, 16051});
    write_matrix(PIE_CSC_YCC_MATRIX, {4096, 0, 5743, 4096, 14975, 13459, 4096, 7258, 0});
    // 0 ends a stage's bypass. Grey has no use for YCC.
    const std::uint32_t ycc_bypass = color ? 0 : pie_bypass;
    bus_write32(PIE_CSC_RGB_CCR, 0);
    bus_write32(PIE_CSC_ESR_CCR, ycc_bypass);
    bus_write32(PIE_CSC_YCC_CCR, ycc_bypass);
    bus_write32(PIE_TCNS_CR, 0);
    constexpr std::uint32_t smoothing = 0xF0F0;  // gains of -16 for Y, and for Cb and Cr
    for (std::uint32_t i = 0; i < PIE_FILTER_LUT_SIZE; ++i)
        bus_write32(PIE_FILTER_LUT + 4 * i, smoothing);
    bus_write32(PIE_FILTER_SCR2, 0);
    pie_pogo_config(16, color ? PIE_PIXEL_PLANE : PIE_PIXEL_MONO);
}

void page(benchmark::State &state)
{
    const auto width = static_cast<std::uint32_t>(state.range(0));
    const bool color = state.range(1);
    const std::uint32_t rows = width * 297 / 210;
    const std::uint32_t rows_in = 20, rows_out = 16;  // of a strip: the filter takes 4

    pie_onetime_init();
    set_up_stages(color);
    pie_scale scale{1, 1, 1, 1};
    pie_xy_calc_scale(&scale, PIE_XY_SCALER_RAPR);
    constexpr std::int32_t extra_pad = 0;
    std::int32_t pixels_out, page_rows_out;
    pie_xy_scale(&scale, static_cast<std::int32_t>(width), rows_out,
                 static_cast<std::int32_t>(rows), extra_pad, PIE_XY_SCALER_RAPR, &pixels_out,
                 rows_out, &page_rows_out);
    const int pieout = color ? PIE_PIXEL_RGB : PIE_PIXEL_MONO;
    pie_depogo_config(pieout, rows_out, static_cast<std::uint32_t>(pixels_out));

    std::span in{channels, color ? 3u : 1u}, out{channels, 1};
    pie_rdma_open_channels(in, count_finished);
    pie_wdma_open_channels(out, count_finished);
    const std::uint32_t bytes_in = width * 2;
    const std::uint32_t bytes_out =
        static_cast<std::uint32_t>(pixels_out) * pie_bytes_per_pixel(pieout);
    void *from = mem_malloc_for_dma(nullptr, rows_in * bytes_in);
    void *to = mem_malloc_for_dma(nullptr, rows_out * bytes_out);
    for (std::uint8_t channel : in)
        pie_rdma_channel_enable(channel);
    pie_wdma_channel_enable(0);

    for (auto _ : state) {
        for (std::uint32_t y = 0; y < rows; y += rows_out) {
            finished = 0;
            for (std::uint8_t channel : in) {
                pie_rdma_channel_load2(channel, bus_address(from), rows_in, 0, 0, bytes_in);
                pie_rdma_channel_start(channel);
            }
            pie_wdma_channel_load(0, bus_address(to), rows_out, bytes_out);
            pie_wdma_channel_start(0);
            while (finished < static_cast<int>(in.size()) + 1)
                cpu_relax();
        }
    }
    for (std::uint8_t channel : in)
        pie_rdma_channel_disable(channel);
    pie_wdma_channel_disable(0);
    pie_rdma_close_channels();
    pie_wdma_close_channels();
    mem_free(from);
    mem_free(to);
    pie_cleanup();
}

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
    start_bare_board();
    benchmark::RunSpecifiedBenchmarks();
}
