// piems_buffers.cpp: the buffers of the multi-strip DMA's channels.
#include "common/base/debug/assert.h"
#include "common/scan/enhancement/piems_bank.h"

namespace {

// A buffer must have room for a strip.
int add_buffer(piems_side &side, std::uint8_t channel, std::uint8_t *data, std::uint32_t datalen,
               std::uint32_t rows, std::uint32_t bytes_per_row)
{
    DBG_ASSERT_TEXT("channel < mm->num_channels", channel < side.mm.channels.size());
    DBG_ASSERT_TEXT("rows >= curr_bank->read_channel_strip_state[channel].dma_strip_size",
                    static_cast<std::int32_t>(rows) >= side.states[channel].dma_strip_size);
    return ice_dma_add_buffer(side.mm, channel, data, datalen, rows, bytes_per_row);
}

}  // namespace

// --- for the loaders of both directions

icebuf *piems_take_ready(piems_side &side, std::uint8_t channel)
{
    // The buffer that is popped here lies in neither list until the caller hands it to
    // piems_run(). next_row is read but not moved on, so the caller has to advance it before
    // taking another buffer, or both would claim the same page rows.
    ice_dma_channel &ch = side.mm.channels[channel];
    icebuf *buffer = icebuf_pop(ch.readies);
    if (!buffer)
        return nullptr;
    --ch.num_readies;
    buffer->base_row = side.states[channel].next_row;
    return buffer;
}

void piems_run(ice_dma_channel &ch, icebuf *buffer)
{
    icebuf_append(ch.running, buffer);
    ++ch.num_running;
}

// Searches from the oldest buffer on. The range is half open: with base_row 16 and num_rows 16 a
// buffer holds rows 16 to 31, and row 32 belongs to the next one.
icebuf *piems_running_with(const ice_dma_channel &ch, std::int32_t row)
{
    for (ATLISTENTRY *entry = ATListHead(&ch.running); entry;
         entry = ATListNext(&ch.running, entry)) {
        icebuf *buffer = icebuf::of(entry);
        if (row >= buffer->base_row &&
            row < buffer->base_row + static_cast<std::int32_t>(buffer->num_rows))
            return buffer;
    }
    return nullptr;
}

icebuf *piems_newest_running(const ice_dma_channel &ch)
{
    // The tail is the newest because piems_run() appends at the end.
    ATLISTENTRY *entry = ATListTail(&ch.running);
    return entry ? icebuf::of(entry) : nullptr;
}

void piems_retire(piems_side &side, std::uint8_t channel, int keep)
{
    ice_dma_channel &ch = side.mm.channels[channel];
    // With three running and `keep` 1, the two oldest go and the newest stays. The loop trusts
    // num_running and doesn't check for an empty list, so count and list must change together, as
    // they do in piems_run().
    while (ch.num_running > keep) {
        icebuf *done = icebuf_pop(ch.running);
        --ch.num_running;
        auto rows = static_cast<std::int32_t>(done->num_rows);
        // pending_rows counts down only for a channel that has expected_rows set; completed_rows
        // counts up in either case.
        if (ch.expected_rows != 0)
            ch.pending_rows -= rows;
        ch.completed_rows += rows;
        DBG_ASSERT_TEXT("icebuf->dma_handle!=0", done->dma_handle != 0);
        // The last argument is true only for the buffer that empties the list when `keep` is 0.
        // num_running has to be lowered before this: of two buffers, the first then sees 1 and
        // passes false, the second sees 0 and passes true.
        ice_dma_post_buffer(side.mm, ch, done, keep == 0 && ch.num_running == 0);
    }
}

// --- for the pipeline

int piems_rdma_add_buffer(std::uint8_t channel, std::uint8_t *data, std::uint32_t datalen,
                          std::uint32_t rows, std::uint32_t bytes_per_row)
{
    return add_buffer(piems_get_bank().read, channel, data, datalen, rows, bytes_per_row);
}

int piems_wdma_add_buffer(std::uint8_t channel, std::uint8_t *data, std::uint32_t datalen,
                          std::uint32_t rows, std::uint32_t bytes_per_row)
{
    return add_buffer(piems_get_bank().write, channel, data, datalen, rows, bytes_per_row);
}

void piems_rdma_add_ready(std::uint8_t channel, icebuf *&buffer)
{
    DBG_ASSERT_TEXT("(*addme)->sensor_num==curr_bank->banknum",
                    buffer->sensor_num == piems_get_bank().banknum);
    ice_dma_add_ready(piems_get_bank().read.mm, channel, buffer);
}

void piems_wdma_add_ready(std::uint8_t channel, icebuf *&buffer)
{
    // The buffer's own sensor_num picks the bank, so unlike on the read side it needn't be the
    // current one.
    ice_dma_add_ready(piems_get_bank(buffer->sensor_num).write.mm, channel, buffer);
}

void piems_rdma_add_empty(std::uint8_t channel, icebuf *&descriptor)
{
    ice_dma_add_empty(piems_get_bank().read.mm, channel, descriptor);
}

void piems_wdma_add_empty(std::uint8_t channel, icebuf *&descriptor)
{
    // Goes to the current bank without a look at the descriptor's sensor_num, so the caller must
    // have chosen the bank before.
    ice_dma_add_empty(piems_get_bank().write.mm, channel, descriptor);
}

void piems_wdma_refill(std::uint32_t rows_per_buffer)
{
    ice_dma_mm &mm = piems_get_bank().write.mm;
    for (ice_dma_channel &ch : mm.channels) {
        // Each open channel gets as many buffers as it has empties, with the row length it already
        // uses.
        if (ch.is_open)
            ice_dma_setup_buffers(mm, ch.channel, ch.num_empties, rows_per_buffer,
                                  static_cast<std::uint32_t>(ch.bytes_per_row));
    }
    // Comes after the loop, so that all open channels have been given buffers before any strip
    // starts.
    piems_wdma_launch_all();
}

int piems_wdma_setup_buffers(std::uint8_t channel, int buffers, std::uint32_t rows,
                             std::uint32_t bytes_per_row)
{
    return ice_dma_setup_buffers(piems_get_bank().write.mm, channel, buffers, rows, bytes_per_row);
}
