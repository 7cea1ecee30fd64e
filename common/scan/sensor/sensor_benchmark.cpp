// The lines of an A4 page, from the image sensor through PIC into memory, on the host that
// simulates them.
#include <benchmark/benchmark.h>

#include <algorithm>

#include "common/base/shell/cmd.h"
#include "common/scan/calibration/cal_run.h"
#include "common/scan/calibration/cal_table.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/correction/pic_shading.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/front_end/ht82v42sccplite.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/sensor/start_scan_blocks.h"
#include "machine/soc/scan/image_sensor.h"
#include "testing/bare_board.h"

namespace {

constexpr std::uint32_t rows_per_buffer = 16;
// For each channel. Together they hold 32 * 16 = 512 rows, which is the most that a4 asks for in
// one command.
constexpr int buffers = 32;
constexpr std::uint32_t dark_pixels = machine::image_sensor::dark_pixels;

// Fills the shading table with the same entry for each pixel and starts the DMA that feeds it to
// PIC. `pixels` counts all channels and mustn't exceed most_pixels.
void correct(std::uint32_t pixels)
{
    // Each pixel's entry, in the form of pic_shading.h: a dark level of 160, which is counted in
    // units of 16, and a gain of 2, which is 1 + prnu / 1024.
    constexpr std::uint32_t dsnu = 160 / 16, prnu = 1024;
    constexpr std::uint32_t most_pixels = 3 * 5184;  // in colour, at 600 dpi
    // Allocated at the first call and kept for later benchmarks, hence the size for the largest of
    // them.
    static std::uint8_t *table = ice_dma_alloc_system(lut_bytes_per_pixel * most_pixels);
    for (std::uint32_t i = 0; i < pixels; ++i) {
        table[lut_bytes_per_pixel * i] = dsnu;
        // 1024 >> 4 is 64. The four bits shifted out are 0, so the gain loses nothing.
        table[lut_bytes_per_pixel * i + 2] = prnu >> 4;
    }
    cal_config_setup_block();
    pic_prnudsnu_set_bypass_quad(true);
    pic_prnudsnu_set_bypass_all(false);
    pic_prnudsnu_dma_set_length(lut_bytes_per_pixel * pixels);
    pic_prnudsnu_dma_set_lut(table);
    pic_prnudsnu_dma_enable(true);
    pic_prnudsnu_dma_start();
}

// Waits for `count` filled buffers and gives each back to its channel, so that the DMA doesn't run
// out of them. The queue must carry nothing but buffer messages meanwhile, as param3 is taken for
// a buffer unchecked.
void return_buffers(std::size_t count)
{
    for (; count > 0; --count) {
        scan_msg_t message;
        scos_mq_recv_timeout(scantask_get_msgq(), message, scos_wait_forever);
        auto *buffer = static_cast<icebuf *>(message.param3);
        // Read before the buffer is handed over, after which it is no longer ours to look at.
        std::uint8_t channel = buffer->channel;
        // Taken only after the wait, because the messages depend on the interrupts. It keeps the
        // handler out between adding the buffer and launching the DMA.
        pic_interrupt_guard guard;
        pic_wdma_add_icebuf(channel, buffer);
        ice_dma_launch(pic_wdma_get_manager(), channel);
    }
}

// Opens the whole path from sensor to memory, then scans one page in each iteration. Setup and
// closing lie outside the loop over `state`, so they aren't timed.
void a4(benchmark::State &state, scan_cmode cmode, std::uint32_t dpi)
{
    static constexpr std::uint8_t all[] = {0, 1, 2};
    std::span channels = std::span{all}.first(cmode == SCAN_CMODE_COLOR ? 3 : 1);
    std::uint32_t rows = dpi * 1169 / 100;  // in 11.69 inches
    // Rounded up to whole buffers: 300 dpi gives 3507 rows, hence 220 buffers, or 3520 rows.
    std::uint32_t buffers_per_page = (rows + rows_per_buffer - 1) / rows_per_buffer;
    sccplite_acyc_run();
    scanimg_open(cmode, dpi, scanimg_only_sensor_bit);
    scanimg_setup();
    pic_setup_for_scan();
    std::uint32_t width = scanimg_get_scanx() - dark_pixels;
    std::uint32_t row_bytes = 2 * width;  // 16 bits a pixel
    pic_marg_set_left(dark_pixels);
    // The right margin is the last pixel kept, not the one after it, hence the - 1.
    pic_marg_set_right(dark_pixels + width - 1);
    pic_marg_set_bypass(false);
    correct(width * static_cast<std::uint32_t>(channels.size()));
    constexpr std::int32_t most_rows = 1 << 30;  // more than are scanned
    pic_wdma_open(channels, buffers, most_rows, row_bytes);
    ice_dma_run_forever(pic_wdma_get_manager());
    for (std::uint8_t channel : channels) {
        // Each channel has its buffers and a launched DMA before the sensor is clocked, so the
        // first line has somewhere to go.
        ice_dma_setup_buffers(pic_wdma_get_manager(), channel, buffers, rows_per_buffer, row_bytes);
        pic_wdma_channel_enable(channel);
        ice_dma_launch(pic_wdma_get_manager(), channel);
    }
    pic_wdma_start_all();
    scanimg_run();
    // No motor runs here, so the lines mustn't wait for one.
    scif_set_mcfg(scif_lines_free);
    scif_clock(true);
    scif_set_ctrl_bits(scif_execute);
    for (auto _ : state) {
        std::uint32_t left = buffers_per_page;
        while (left > 0) {
            // A command never asks for more rows than the buffers hold: 220 buffers go as six
            // commands of 32 and one of 28.
            const std::uint32_t count = std::min<std::uint32_t>(left, buffers);
            scif_queue_scmd(scif_with_pixels, scif_calc_sclkper(cmode, dpi, width),
                            count * rows_per_buffer);
            // Each channel fills its own buffers, so 32 in colour mean 96 messages.
            return_buffers(count * channels.size());
            scif_ack(scif_get_status());
            left -= count;
        }
    }
    scif_set_ctrl_bits(!scif_execute);
    pic_wdma_cancel();
    pic_wdma_close();
    scanimg_close();
}

}  // namespace

int main(int argc, char **argv)
{
    start_bare_board();
    ht82v42_sccplite_onetime_init();
    // Sets up the message queue that return_buffers reads, so it must precede the benchmarks.
    start_scan_blocks();
    scanimg_set_sensor_init_flag(true);

    benchmark::Initialize(&argc, argv);
    for (auto [name, cmode, dpi] : {std::tuple{"grey 300", SCAN_CMODE_MONO, 300u},
                                    {"colour 300", SCAN_CMODE_COLOR, 300u},
                                    {"grey 600", SCAN_CMODE_MONO, 600u},
                                    {"colour 600", SCAN_CMODE_COLOR, 600u}})
        benchmark::RegisterBenchmark(name, a4, cmode, dpi)->Unit(benchmark::kMillisecond);
    benchmark::RunSpecifiedBenchmarks();
    // _exit doesn't flush stdio, so without this the end of the report could be lost.
    std::fflush(stdout);
    _exit(0);
}
