/*
 * Moves test rows from memory through PIC's write DMA, and holds the steps that the other
 * self-tests of PIC share. A run is described by a pictest_run: pictest_set_colors() has to fill
 * in its channels before pictest_setup_dma() opens, fills and starts them, and
 * pictest_send_pixel() takes the colour codes from it. PIC's registers and the DMA manager are
 * shared by all of this, so a test begins with a reset, and pic_run_tests() ends by setting PIC up
 * for a scan.
 */
#include "common/scan/debug/selftests/pictest.h"

#include "common/base/debug/assert.h"
#include "common/base/threads/posix_ostools.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/debug/selftests/test_rows.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::uint32_t rows = 200;
constexpr std::uint32_t pixels_per_row = 1712;
constexpr std::uint32_t rows_per_buffer = 10;
// The rows have to divide evenly, or the last ones would have no buffer: 200 / 10 = 20.
constexpr int buffers = rows / rows_per_buffer;  // of the input, and of each channel

// SCANERR_OUT_OF_MEMORY when there is none for the pixels. Without any for the few descriptors, it
// halts.
SCANERR setup_input(scan_cmode cmode)
{
    std::uint32_t planes = cmode == SCAN_CMODE_COLOR ? 3 : 1;
    std::uint32_t bytes_per_row = 4 * pixels_per_row;
    scanlog_print2("pictest_setup_icetest_dma icetest bytes_per_row=%d\n", bytes_per_row);
    int icebufs_allocated = icetest_idma_open(buffers, rows * planes, bytes_per_row);
    DBG_ASSERT_VALUE(icebufs_allocated == buffers, icebufs_allocated);
    // Rows and rows per buffer both grow with the planes, so the number of buffers stays at 20: in
    // colour, 600 lines in buffers of 30.
    return test_rows_fill_input(rows * planes, rows_per_buffer * planes, pixels_per_row,
                                [&](std::span<std::uint32_t> words, std::uint32_t num_rows) {
                                    icetest_test_buffer_init(cmode, words, pixels_per_row,
                                                             num_rows);
                                });
}

SCANERR pic_newstyle_test(scan_cmode cmode)
{
    scanlog_print2("%s cmode=%d start\n", __func__, cmode);
    // PIC's interrupt stays off until the channels have buffers and the input is filled.
    pic_interrupt_disable();
    pictest_pic_test_input();
    // The pixels don't come from pic_ant_write(): the icetest block stands in for the sensor.
    pic_adcnorm_set_test_input(false);
    pictest_run run{.buffers_per_channel = buffers,
                    .total_rows = rows,
                    .rows_per_buffer = rows_per_buffer,
                    .pixels_per_row = pixels_per_row,
                    .bytes_per_row = 2 * pixels_per_row};
    pictest_set_colors(cmode, run);
    scanlog_print1("PIC WDMA %d channel test of rows=%d pic_bytes_per_row=%d total_bytes=%d\n",
                   static_cast<int>(run.channels.size()), rows, run.bytes_per_row,
                   rows * run.bytes_per_row);
    SCANERR scerr = pictest_setup_dma(run);
    if (scerr != SCANERR_NONE)
        return scerr;
    icetest_setup();
    icetest_set_input_type(icetest_usual_input);
    // These lines hold their pixels in plain order already, so there is nothing to interleave.
    cisx_set_bypass(true);

    scerr = setup_input(cmode);
    if (scerr == SCANERR_NONE) {
        pic_interrupt_enable();
        scerr = test_rows_run(run.channels, icetest_dump);
    }
    test_rows_stop(run.channels, scerr);
    icetest_setup();
    scanlog_print1("%s cmode=%d done\n", __func__, cmode);
    return scerr;
}

}  // namespace

void pictest_set_colors(scan_cmode cmode, pictest_run &run)
{
    // Static, because the run keeps a span into this array after the function has returned.
    static constexpr std::uint8_t channels[] = {0, 1, 2};
    DBG_ASSERT_VALUE(cmode == SCAN_CMODE_MONO || cmode == SCAN_CMODE_COLOR, cmode);
    bool is_mono = cmode == SCAN_CMODE_MONO;
    run.channels = std::span{channels}.first(is_mono ? 1 : 3);
    run.first_color = is_mono ? ICETEST_MONO : 0;
}

void pictest_pic_reset()
{
    pic_reset();
    pic_enable_interrupts();
}

// The reset comes first, so that it can't undo the settings. A test that wants another pixel size
// sets it after this call, as dma_test() does.
void pictest_pic_test_input()
{
    pictest_pic_reset();
    pic_adcnorm_set_test_input(true);
    pic_adcnorm_set_pulse_bit(false);
    pic_adcnorm_set_bits(16);
    pic_wdma_set_cfg_low(1);
    pic_wdma_set_bitpack_mode(pic_wdma_16_bits);
}

void pictest_send_pixel(const pictest_run &run, std::uint8_t channel, std::uint32_t place,
                        std::uint32_t value)
{
    pic_ant_position position = pic_ant_inner;
    // In a line of 1024 pixels, 0 is the first, 1023 the last, and the rest are inner ones. A line
    // of a single pixel would be marked as first only.
    if (place == 0)
        position = pic_ant_first;
    else if (place == run.pixels_per_row - 1)
        position = pic_ant_last;
    pic_ant_write(position, run.first_color + channel, value);
}

SCANERR pictest_setup_dma(const pictest_run &run)
{
    scanlog_print2("%s %d\n", __func__, static_cast<int>(run.channels.size()));
    ice_dma_mm &manager = pic_wdma_get_manager();
    if (pic_wdma_open(run.channels, run.buffers_per_channel,
                      static_cast<std::int32_t>(run.total_rows), run.bytes_per_row) == 0)
        return SCANERR_OUT_OF_MEMORY;
    // All channels get their buffers before one is launched, so a shortage is found while none of
    // them runs. A channel that gets fewer buffers than asked for counts as a failure, and closing
    // then covers the channels that were served before it.
    for (std::uint8_t channel : run.channels) {
        if (ice_dma_setup_buffers(manager, channel, run.buffers_per_channel, run.rows_per_buffer,
                                  run.bytes_per_row) != run.buffers_per_channel) {
            pic_wdma_close();
            return SCANERR_OUT_OF_MEMORY;
        }
    }
    for (std::uint8_t channel : run.channels) {
        pic_wdma_channel_enable(channel);
        ice_dma_launch(manager, channel);
    }
    pic_wdma_start_all();
    return SCANERR_NONE;
}

SCANERR pic_run_tests()
{
    scanlog_print2("%s\n", __func__);
    px_time start = px_clock();
    pic_newstyle_test(SCAN_CMODE_MONO);
    pic_newstyle_test(SCAN_CMODE_COLOR);
    px_time taken;
    // Called for its third argument, which receives the time between the two clock readings.
    posix_timespec_compare(px_clock(), start, &taken);
    scanlog_print1("test time sec=%ld nsec=%ld\n", taken.seconds, taken.nanoseconds);
    // Takes back the test's settings, such as 16 bits for a pixel.
    pic_setup_for_scan();
    scanlog_print1("%s done!\n", __func__);
    return SCANERR_NONE;
}
