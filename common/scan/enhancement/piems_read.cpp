// piems_read.cpp: cuts the sensor's buffers into the strips that PIE reads.
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/enhancement/piems_bank.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

// Strips overlap by less than a strip, so no later one needs what lies further back. The channel
// has one buffer more while the next strip waits for its second.
constexpr int buffers_kept = PIEMS_RDMA_KEPT_BUFFERS - 1;

struct read_channel {
    piems_side &side;
    ice_dma_channel &ch;
    piems_strip_state &ms;

    std::int32_t first() const { return ms.dma_strip[STRIP_READ_FIRST]; }
    std::int32_t last() const { return ms.dma_strip[STRIP_READ_LAST]; }
};

std::int32_t end_of(const icebuf &buffer)
{
    return buffer.base_row + static_cast<std::int32_t>(buffer.num_rows);
}

std::uint8_t *row_of(const icebuf &buffer, std::int32_t row)
{
    return buffer.data + static_cast<std::uint32_t>(row - buffer.base_row) * buffer.bytes_per_row;
}

struct rows {
    std::uint32_t address;
    std::int32_t count;
};

rows rows_of(const icebuf &buffer, std::int32_t first, std::int32_t count)
{
    auto offset = static_cast<std::uint32_t>(first - buffer.base_row) * buffer.bytes_per_row;
    return {buffer.dma_handle + offset, count};
}

void load(const read_channel &channel, rows upper, rows lower = {})
{
    DBG_ASSERT_TEXT("drcr1 + drcr2 == ms->dma_strip_size",
                    upper.count > 0 && lower.count >= 0 &&
                        upper.count + lower.count == channel.ms.dma_strip_size);
    pie_rdma_channel_load2(channel.ch.channel, upper.address,
                           static_cast<std::uint32_t>(upper.count), lower.address,
                           static_cast<std::uint32_t>(lower.count),
                           static_cast<std::uint32_t>(channel.ch.bytes_per_row));
    pie_rdma_channel_start(channel.ch.channel);
    ++channel.ch.loads;
    ++piems_running_strips(channel.ch);
}

// Loads the strip from the buffer that holds its first row and the one that holds its last. They
// may be the same.
void load_from(const read_channel &channel, const icebuf &upper, const icebuf &lower)
{
    if (&upper == &lower)
        load(channel, rows_of(upper, channel.first(), channel.ms.dma_strip_size));
    else
        load(channel, rows_of(upper, channel.first(), end_of(upper) - channel.first()),
             rows_of(lower, lower.base_row, channel.last() - lower.base_row + 1));
}

icebuf *take(const read_channel &channel)
{
    icebuf *buffer = piems_take_ready(channel.side, channel.ch.channel);
    if (buffer)
        channel.ms.next_row += static_cast<std::int32_t>(buffer->num_rows);
    return buffer;
}

void repeat_row(const std::uint8_t *row, std::uint8_t *to, std::int32_t count, std::uint32_t bytes)
{
    for (; count > 0; --count, to += bytes) {
        std::memcpy(to, row, bytes);
        cpu_dcache_clean_range(to, bytes);
    }
}

// The strip begins above the first buffer: repeats that buffer's first row. Without memory for
// that, the buffer's first rows come twice.
void load_with_top_pad(const read_channel &channel, const icebuf &buffer)
{
    std::int32_t count = buffer.base_row - channel.first();
    std::uint8_t *&pad = channel.ms.top_pad;
    if (!pad) {
        pad = ice_dma_alloc(static_cast<std::uint32_t>(count) * buffer.bytes_per_row);
        if (pad)
            repeat_row(buffer.data, pad, count, buffer.bytes_per_row);
        else
            scanlog_print1("PIE: failed to get memory for MultiFilter buffer!");
    }
    rows above = {pad ? bus_address(pad) : buffer.dma_handle, count};
    load(channel, above, rows_of(buffer, buffer.base_row, channel.last() - buffer.base_row + 1));
}

// The buffer with the first strip's first row, or below it. Null when it hasn't come yet. One that
// begins below that row must reach the strip's end, since only the rows above it are made up.
// Shorter ones go back unused.
icebuf *find_first_buffer(const read_channel &channel)
{
    icebuf *buffer = take(channel);
    while (buffer && channel.first() < buffer->base_row && end_of(*buffer) <= channel.last()) {
        DBG_ASSERT_TEXT("ms->next_row < ch->expected_rows",
                        channel.ms.next_row < channel.ch.expected_rows);
        ice_dma_post_buffer(channel.side.mm, channel.ch, buffer, false);
        buffer = take(channel);
    }
    return buffer;
}

// The running buffer that holds the row, or else the next ready one, which has room for it. Null
// when that hasn't come yet.
icebuf *find_buffer(const read_channel &channel, std::int32_t row)
{
    if (icebuf *buffer = piems_running_with(channel.ch, row))
        return buffer;
    DBG_ASSERT_TEXT("ms->dma_strip[STRIP_READ_FIRST] >= ms->next_row", row >= channel.ms.next_row);
    icebuf *buffer = take(channel);
    if (buffer)
        piems_run(channel.ch, buffer);
    return buffer;
}

bool load_strip(const read_channel &channel)
{
    piems_strip_state *ms = &channel.ms;
    icebuf *upper;
    if (ms->first_strip) {
        upper = find_first_buffer(channel);
        if (!upper)
            return false;
        piems_run(channel.ch, upper);
        ms->first_strip = false;
        if (channel.first() < upper->base_row) {
            load_with_top_pad(channel, *upper);
            return true;
        }
    } else {
        upper = find_buffer(channel, channel.first());
        if (!upper)
            return false;
    }
    DBG_ASSERT_TEXT("ch->num_running > 0", channel.ch.num_running > 0);

    icebuf *lower = find_buffer(channel, channel.last());
    if (!lower)
        return false;
    // It came with fewer rows than it has room for. The strip takes what lies below them, too.
    if (end_of(*lower) <= channel.last()) {
        std::int32_t rows = channel.last() - lower->base_row + 1;
        DBG_ASSERT_TEXT("drcr2 <= icebuf->max_rows",
                        rows <= static_cast<std::int32_t>(lower->max_rows));
        ms->next_row += rows - static_cast<std::int32_t>(lower->num_rows);
        lower->num_rows = static_cast<std::uint32_t>(rows);
    }
    DBG_ASSERT_TEXT("leftbuf->base_row+leftbuf->num_rows == rightbuf->base_row",
                    upper == lower || end_of(*upper) == lower->base_row);
    load_from(channel, *upper, *lower);
    piems_retire(channel.side, channel.ch.channel, buffers_kept);
    return true;
}

// The page's last buffer may be short: its last row goes on to the end of the strip.
void complete_last_buffer(const read_channel &channel, icebuf &buffer)
{
    std::int32_t missing = channel.last() + 1 - end_of(buffer);
    if (missing <= 0)
        return;
    scanlog_print1("%s %d last buffer needs replicate\n", __func__, __LINE__);
    DBG_ASSERT_TEXT("right_icebuf->num_rows <= right_icebuf->max_rows",
                    buffer.num_rows + static_cast<std::uint32_t>(missing) <= buffer.max_rows);
    repeat_row(row_of(buffer, end_of(buffer) - 1), row_of(buffer, end_of(buffer)), missing,
               buffer.bytes_per_row);
    buffer.num_rows += static_cast<std::uint32_t>(missing);
}

// Repeats the page's last row in the channel's pad buffer.
icebuf &pad_below(const read_channel &channel, const icebuf &buffer)
{
    icebuf &pad = *channel.ms.pad_icebuf;
    std::int32_t pad_rows = channel.last() + 1 - end_of(buffer);
    DBG_ASSERT_TEXT("pad_rows>0 && pad_rows<ms->dma_strip_size",
                    pad_rows > 0 && pad_rows < channel.ms.dma_strip_size);
    DBG_ASSERT_TEXT("ms->pad_icebuf->max_rows >= pad_rows",
                    static_cast<std::int32_t>(pad.max_rows) >= pad_rows);
    repeat_row(row_of(buffer, end_of(buffer) - 1), pad.data, pad_rows, buffer.bytes_per_row);
    pad.base_row = end_of(buffer);
    pad.num_rows = static_cast<std::uint32_t>(pad_rows);
    if (pad.dma_handle == 0)
        icebuf_map(pad);
    return pad;
}

bool load_final_strip(const read_channel &channel)
{
    icebuf *upper = find_buffer(channel, channel.first());
    if (!upper)
        return false;
    icebuf *lower = piems_running_with(channel.ch, channel.last());
    if (!lower) {
        lower = take(channel);
        if (lower) {
            complete_last_buffer(channel, *lower);
            piems_run(channel.ch, lower);
        } else if (channel.ch.expected_rows != 0 &&
                   channel.ms.next_row < channel.ch.expected_rows) {
            return false;  // more rows will come
        } else {
            lower = &pad_below(channel, *upper);
        }
    }
    load_from(channel, *upper, *lower);
    channel.ms.final_loaded = true;
    return true;
}

}  // namespace

bool piems_load_read_strip(piems_bank &bank, std::uint8_t number)
{
    read_channel channel{bank.read, bank.read_channels[number],
                         bank.read_channel_strip_state[number]};
    piems_strip_state *ms = &channel.ms;
    if (ms->final_loaded) {
        if (piems_running_strips(channel.ch) == 0)
            piems_retire(bank.read, number, 0);
        return false;
    }
    if (SCANERR_NONE != stripdma_try_push(bank.strips, stripdma_read(number)))
        return false;
    DBG_ASSERT(ms->dma_strip_size > 0 && ms->dma_strip_size <= PIE_RDMA_MAX_ROWS);
    piems_next_strip(bank.read, number);
    DBG_ASSERT((ms->dma_strip[STRIP_READ_LAST] - ms->dma_strip[STRIP_READ_FIRST]) + 1 ==
               ms->dma_strip_size);
    if (!(ms->is_final_strip ? load_final_strip(channel) : load_strip(channel)))
        return false;
    ms->strip_ready = false;
    SCANERR scerr = stripdma_done(bank.strips, stripdma_read(number));
    DBG_ASSERT_TEXT("scerr==SCANERR_NONE", scerr == SCANERR_NONE);
    return true;
}
