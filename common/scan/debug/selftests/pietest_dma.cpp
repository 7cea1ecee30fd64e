// pietest_dma.cpp: sends rows of one colour through PIE, until all have come back. Their pixels
// aren't compared.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/debug/selftests/pietest.h"
#include "common/scan/debug/selftests/scantest.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scanlog.h"

namespace {

// A row of input takes 4992 bytes with samples of 8 bits, and 9984 with 16 bits.
constexpr std::uint32_t pixels = 4992;
constexpr std::uint32_t strip_rows = 16;
constexpr std::int32_t total_rows = 192;
// 192 / 16 = 12 for each channel. total_rows must stay a multiple of strip_rows, because
// fill_input() hands over full buffers only.
constexpr int buffers = total_rows / strip_rows;

// In ASCII "Mm", and "Rr", "Gg" and "Bb".
constexpr std::uint16_t mono_sample = 0x4D6D;
// The index is the read channel. Samples of 8 bits use just the low byte, so channel 0 then sends
// 0x72 throughout.
constexpr std::uint16_t color_samples[] = {0x5272, 0x4767, 0x4262};

// The channels that a test waits for: bit c for write channel c, and bit c + 8 for read channel c.
constexpr unsigned first_read_bit = 8;
// A grey run waits for 0x001 | 0x100 = 0x101, and a colour run for 0x001 | 0x700 = 0x701.
constexpr std::uint32_t write_done = 1, mono_read_done = 1u << first_read_bit;
constexpr std::uint32_t color_read_done = 7u << first_read_bit;

// Every sample of a channel is the same.
SCANERR fill_input(std::uint8_t channel, std::uint32_t bytes_per_row, std::uint16_t sample)
{
    // The length of the row tells the size of the samples. With two bytes the low one comes first:
    // 0x5272 is stored as 0x72, 0x52.
    const bool has_two_bytes = bytes_per_row == 2 * pixels;
    for (int i = 0; i < buffers; ++i) {
        icebuf *buffer = icebuf_new_with_data(strip_rows, bytes_per_row, ICEBUF_TEST);
        if (!buffer) {
            scanlog_print1("no memory for DMA buffers at %d of %d\n", i, buffers);
            return SCANERR_OUT_OF_MEMORY;
        }
        for (std::uint32_t byte = 0; byte < buffer->datalen; ++byte) {
            bool is_high_byte = has_two_bytes && byte % 2 == 1;
            buffer->data[byte] = static_cast<std::uint8_t>(is_high_byte ? sample >> 8 : sample);
        }
        // The CPU wrote the samples through its data cache. They must reach memory before the DMA
        // gets the buffer, or it could read old bytes.
        cpu_dcache_clean_range(buffer->data, buffer->datalen);
        icebuf_map(*buffer);
        ice_dma_add_ready(pie_rdma_manager(), channel, buffer);
    }
    return SCANERR_NONE;
}

// Frees the buffers that come back, until each of these channels has reported its last one.
void pie_dma_message_loop(std::uint32_t pie_wait)
{
    // A timeout ends nothing here: the state of both DMAs is logged, and the wait begins again.
    while (pie_wait != 0) {
        scan_msg_t message;
        if (scos_mq_recv_timeout(scantask_get_msgq(), message, scantest_wait_usec) !=
            SCANERR_NONE) {
            scanlog_print1("%s no messages; wait some more.\n", __func__);
            pie_rdma_dump();
            pie_wdma_dump();
            continue;
        }
        bool is_input = message.msgType == SMSG_PIE_RDMA_DATA;
        // Messages of other types are dropped here, before param3 is taken for a buffer.
        if (!is_input && message.msgType != SMSG_PIE_WDMA_DATA)
            continue;
        auto *buffer = static_cast<icebuf *>(message.param3);
        scanlog_print2("%s msg=%p channel=%d rows=%d bpr=%d data=%p\n", is_input ? "pier" : "piew",
                       buffer, buffer->channel, buffer->num_rows, buffer->bytes_per_row,
                       buffer->data);
        DBG_ASSERT(is_input || buffer->num_rows > 0);
        if (ice_dma_is_last(message)) {
            // Write channel 0 gives bit 0, read channel 2 gives bit 2 + 8 = 10. The assertion
            // catches a channel that reports its last buffer twice, or one that isn't waited for.
            std::uint32_t bit = 1u << (buffer->channel + (is_input ? first_read_bit : 0));
            DBG_ASSERT_TEXT("(GET_BIT( pie_wait, icebuf->channel ))", pie_wait & bit);
            pie_wait &= ~bit;
            scanlog_print2("%s dma channel %d done\n", is_input ? "pier" : "piew", buffer->channel);
        }
        icebuf_free(buffer);
    }
}

}  // namespace

SCANERR pie_dma_test(scan_cmode cmode, std::uint32_t bits_per_pixel, scan_pieout pieout)
{
    static constexpr std::uint8_t all[] = {0, 1, 2};
    bool is_mono = cmode == SCAN_CMODE_MONO;
    // Grey comes in through channel 0 alone, colour through one channel for each plane. The pixels
    // leave through write channel 0 in both cases.
    std::span in = std::span{all}.first(is_mono ? 1 : PIE_RDMA_NUM_CHANNELS);
    std::span out = std::span{all}.first(PIE_WDMA_NUM_CHANNELS);
    std::uint32_t bytes_in = pixels * bits_per_pixel / 8;
    std::uint32_t bytes_out = pixels * pie_bytes_per_pixel(pieout);
    scanlog_print2("%s cmode=%d bpp=%d pieout=%d\n", __func__, cmode, bits_per_pixel, pieout);

    // Interrupts stay off while the block is reset and set up, and come on only when the channels
    // have been launched.
    pie_interrupt_disable();
    pie_clear_int_counts();
    pie_reset();
    pie_pogo_config(static_cast<int>(bits_per_pixel), is_mono ? PIE_PIXEL_MONO : PIE_PIXEL_PLANE);
    pie_depogo_config(pieout, strip_rows, pixels);
    SCANERR scerr = SCANERR_NONE;
    // An open that returns 0 counts as short memory. From here on, each step runs only while scerr
    // is still SCANERR_NONE, so that a failure falls through to the cleanup at the end.
    if (pie_rdma_open(in, buffers, total_rows, bytes_in) == 0 ||
        pie_wdma_open(out, buffers, total_rows, bytes_out) == 0)
        scerr = SCANERR_OUT_OF_MEMORY;
    for (std::uint8_t channel : in) {
        if (scerr == SCANERR_NONE)
            scerr = fill_input(channel, bytes_in, is_mono ? mono_sample : color_samples[channel]);
    }
    // The output needs all 12 buffers, as 12 * 16 rows make up the 192 that are expected; fewer
    // count as a failure.
    if (scerr == SCANERR_NONE &&
        ice_dma_setup_buffers(pie_wdma_manager(), 0, buffers, strip_rows, bytes_out) != buffers)
        scerr = SCANERR_OUT_OF_MEMORY;
    if (scerr == SCANERR_NONE) {
        // The output is launched before the input, so that the first rows find a place to go.
        pie_wdma_channel_enable(0);
        ice_dma_launch(pie_wdma_manager(), 0);
        for (std::uint8_t channel : in) {
            pie_rdma_channel_enable(channel);
            ice_dma_launch(pie_rdma_manager(), channel);
        }
        pie_interrupt_enable();
        pie_dma_message_loop(write_done | (is_mono ? mono_read_done : color_read_done));
    }
    // Reached after success and failure alike. The channels are disabled before their DMAs are
    // closed, and the block is reset last.
    pie_interrupt_disable();
    for (std::uint8_t channel : in)
        pie_rdma_channel_disable(channel);
    pie_wdma_channel_disable(0);
    pie_rdma_close();
    pie_wdma_close();
    pie_reset();
    return scerr;
}
