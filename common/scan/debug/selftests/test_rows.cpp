/*
 * Sends pixel buffers from memory through the icetest DMA and collects what PIC's write DMA
 * produces. test_rows_fill_input() queues the buffers, test_rows_run() starts the DMA and reads
 * the scan task's messages, and test_rows_stop() takes everything down. Each data message carries
 * an icebuf, which is counted in a progress record and then handed back to its DMA. The run ends
 * when both records have no unfinished channel left, or with a cancel.
 */
#include "common/scan/debug/selftests/test_rows.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/debug/selftests/pictest.h"
#include "common/scan/debug/selftests/scantest.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scanlog.h"

namespace {

// How far the test input is, or PIC's output.
struct progress {
    const char *name;
    std::uint32_t unfinished = 0;  // bit n: channel n hasn't reported its last buffer
    std::uint32_t total = 0;       // rows so far

    void count(const scan_msg_t &message, const icebuf &buffer)
    {
        icebuf_sanity(&buffer);
        // A buffer from a channel that wasn't asked for, or that already sent its last one, halts
        // here.
        DBG_ASSERT_VALUE(unfinished >> buffer.channel & 1, buffer.channel);
        total += buffer.num_rows;
        scanlog_print2("%s icebuf=%p channel=%d num_rows=%d max_rows=%d bpr=%d data=%p total=%d\n",
                       name, &buffer, buffer.channel, buffer.num_rows, buffer.max_rows,
                       buffer.bytes_per_row, buffer.data, total);
        if (!ice_dma_is_last(message))
            return;
        scanlog_print2("%s channel %d is done\n", name, buffer.channel);
        unfinished &= ~(1u << buffer.channel);
    }
};

void start_input()
{
    icetest_enable_path(true);
    icetest_idma_enable();
    ice_dma_launch(icetest_idma_manager(), 0);
    icetest_idma_channel_start();
}

// Invalidates the cache before the dump, so that the processor reads what the DMA wrote. The guard
// comes after the dump and holds until the return, so it covers just the hand-back.
void return_output_buffer(icebuf *buffer)
{
    ice_dma_invalidate(buffer->data, buffer->datalen);
    scanlog_hex_dump(buffer->data, std::min(buffer->datalen, 16u));
    pic_interrupt_guard guard;
    pic_wdma_add_icebuf(buffer->channel, buffer);
}

void return_input_buffer(icebuf *buffer)
{
    // The DMA is running by now. test_rows_fill_input() makes the same call without this, since it
    // queues before the start.
    icetest_interrupts_disable();
    ice_dma_add_ready(icetest_idma_manager(), buffer->channel, buffer);
    icetest_interrupts_enable();
}

// What was on its way when the test was cancelled.
void free_late_buffers()
{
    scan_msg_t message;
    // A timeout of 0 takes what is there and ends at an empty queue. Messages of other types are
    // dropped, as their param3 needn't be a buffer.
    while (scos_mq_recv_timeout(scantask_get_msgq(), message, 0) == SCANERR_NONE) {
        if (message.msgType != PIC_WDMA_MSG_DATA && message.msgType != ICETEST_MSG_DATA)
            continue;
        auto *buffer = static_cast<icebuf *>(message.param3);
        icebuf_free(buffer);
    }
}

}  // namespace

SCANERR test_rows_fill_input(
    std::uint32_t rows, std::uint32_t rows_per_buffer, std::uint32_t pixels_per_row,
    const std::function<void(std::span<std::uint32_t> pixels, std::uint32_t rows)> &fill)
{
    // For 250 rows at 100 per buffer the buffers hold 100, 100 and 50. rows_per_buffer must be
    // above 0, or remain would never shrink.
    for (std::uint32_t remain = rows; remain > 0;) {
        icebuf *buffer = icebuf_new_with_data(rows_per_buffer, 4 * pixels_per_row, ICEBUF_TEST);
        if (!buffer)
            return SCANERR_OUT_OF_MEMORY;
        buffer->num_rows = std::min(remain, rows_per_buffer);
        fill({reinterpret_cast<std::uint32_t *>(buffer->data), buffer->num_rows * pixels_per_row},
             buffer->num_rows);
        // The DMA reads memory and not the cache, so the pixels are written back before the buffer
        // is queued.
        cpu_dcache_clean_range(buffer->data, buffer->datalen);
        icebuf_map(*buffer);
        remain -= buffer->num_rows;
        ice_dma_add_ready(icetest_idma_manager(), 0, buffer);
    }
    return SCANERR_NONE;
}

SCANERR test_rows_run(std::span<const std::uint8_t> pic_channels, void (*report)())
{
    progress output{.name = "pic wdma"};
    progress input{.name = "icetest idma", .unfinished = 1u << 0};
    // Channels 0 and 2 give 1 | 4 = 5; the last buffer of channel 2 leaves 1.
    for (std::uint8_t channel : pic_channels)
        output.unfinished |= 1u << channel;

    scanlog_print2("%s start\n", __func__);
    start_input();
    while (output.unfinished != 0 || input.unfinished != 0) {
        scan_msg_t message;
        if (scos_mq_recv_timeout(scantask_get_msgq(), message, scantest_wait_usec) ==
            SCANERR_TIMEDOUT) {
            scanlog_print1("%s no messages; wait some more.\n", __func__);
            scanlog_print1("icetest_wait=0x%x pic_wait=0x%x\n", input.unfinished,
                           output.unfinished);
            scanlog_print1("icetest_received_rows=%d pic_received_rows=%d\n", input.total,
                           output.total);
            report();
            continue;
        }
        // Cast for each message, but used only for the two data types, whose param3 is an icebuf.
        auto *buffer = static_cast<icebuf *>(message.param3);
        switch (message.msgType) {
        case PIC_WDMA_MSG_DATA:
            output.count(message, *buffer);
            return_output_buffer(buffer);
            break;
        case ICETEST_MSG_DATA:
            input.count(message, *buffer);
            return_input_buffer(buffer);
            break;
        case SMSG_CANCEL:
            scanlog_print1("%s test cancelled\n", __func__);
            return SCANERR_CANCELLED;
        default:
            scanlog_print1("%s msg=%#x p1=0x%x p2=0x%x p3=%p\n", __func__, message.msgType,
                           message.param1, message.param2, message.param3);
        }
    }
    scanlog_print2("%s done\n", __func__);
    return SCANERR_NONE;
}

void test_rows_stop(std::span<const std::uint8_t> pic_channels, SCANERR result)
{
    pic_interrupt_disable();
    icetest_interrupts_disable();
    icetest_enable_path(false);
    icetest_idma_disable();
    for (std::uint8_t channel : pic_channels)
        pic_wdma_channel_disable(channel);
    // After a full run each channel has reported its last buffer, so nothing needs draining.
    // Otherwise the DMAs are cancelled first, and the queue is emptied when they no longer add to
    // it.
    if (result != SCANERR_NONE) {
        icetest_idma_cancel();
        pic_wdma_cancel();
        free_late_buffers();
    }
    pic_wdma_sanity();
    icetest_idma_sanity();
    pic_wdma_close();
    icetest_idma_close();
    pictest_pic_reset();
}
