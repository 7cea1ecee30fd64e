/*
 * Cuts each channel's stream of buffers into pages at marker rows. A new buffer joins its
 * channel's running list; when the list holds more than the reserve, the oldest buffer leaves it
 * and is dropped, trimmed or kept. A kept one waits as last_rows, because only the next kept
 * buffer or the page's end tells whether it was the last. The state lives in the static cutters,
 * one for each side, and a side must be closed before it is opened again.
 */
#include "common/scan/pipeline/pipe_cutter.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/scan/mechanism/ring.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr unsigned max_markers = 64;

struct cutter_channel {
    bool is_open = false;
    bool in_page = false;
    std::uint32_t rows_left = 0;  // that the page may still have
    icebuf *last_rows = nullptr;  // of the page so far: they leave when more come, or the page ends
    std::int32_t next_base_row = 0;
    std::int32_t page_side_offset = 0;
    std::uint32_t running_rows = 0;
    std::int32_t num_running = 0;
    ATLISTENTRY running{};  // held buffers, in the order of their rows
    ring<std::int32_t, max_markers + 1> markers;
    // Already taken out of the ring, and valid only while has_marker is set. Markers carry no
    // kind: this one is a page's first row while in_page is false, and its last row otherwise.
    std::int32_t curr_marker = 0;
    bool has_marker = false;
};

struct pipe_cutter {
    bool is_open = false;
    std::uint32_t page_rows = 0;
    pipe_cutter_send send = nullptr;
    pipe_cutter_recycle recycle = nullptr;
    cutter_channel channels[MAX_PIPE_CUTTER_CHANNELS];
};

pipe_cutter cutters[MAX_PIPE_CUTTERS];

void for_open_channels(auto action)
{
    for (std::uint8_t side = 0; side < MAX_PIPE_CUTTERS; ++side) {
        for (cutter_channel &ch : cutters[side].channels) {
            if (ch.is_open)
                action(side, ch);
        }
    }
}

pipe_cutter &cutter_of(std::uint8_t page_side)
{
    DBG_ASSERT(page_side < MAX_PIPE_CUTTERS);
    return cutters[page_side];
}

void take_next_marker(cutter_channel &ch)
{
    ch.has_marker = !ch.markers.is_empty();
    ch.curr_marker = ch.markers.pop();
    if (ch.has_marker)
        scanlog_print2("channel_flush_icebuf row_num=%d is now our current marker\n",
                       ch.curr_marker);
    else
        scanlog_print2("channel_flush_icebuf no new marker\n");
}

// The page begins with this row of the buffer: it moves to the front.
void cut_top(icebuf &buffer, std::uint32_t row)
{
    if (row == 0)
        return;
    buffer.num_rows -= row;
    scanlog_print2("channel_flush_icebuf copying rows=%d to top of icebuf=%p\n", buffer.num_rows,
                   &buffer);
    // Comes before the CPU reads what the hardware wrote, or stale cache lines could be moved.
    // num_rows is already reduced, so the sum is the buffer's former height.
    ice_dma_invalidate(buffer.data, (row + buffer.num_rows) * buffer.bytes_per_row);
    std::memmove(buffer.data, buffer.data + row * buffer.bytes_per_row,
                 buffer.num_rows * buffer.bytes_per_row);
}

void cut_bottom(icebuf &buffer, std::uint32_t rows)
{
    scanlog_print2(
        "channel_flush_icebuf changing icebuf %p from num_rows=%d to num_rows=%d (max_rows=%d)\n",
        &buffer, buffer.num_rows, rows, buffer.max_rows);
    buffer.num_rows = rows;
}

// What the markers leave of a buffer. It is cut at one marker only: a second one among its rows
// holds for the first row of the next buffer.
struct cut {
    bool drop, last;
};
cut apply_marker(cutter_channel &ch, icebuf &buffer)
{
    const auto rows = static_cast<std::int32_t>(buffer.num_rows);
    if (!ch.has_marker || ch.curr_marker >= buffer.base_row + rows)
        return {.drop = !ch.in_page, .last = false};
    // A marker above the buffer counts for its first row. After a start at 900 in rows 880 to 943,
    // an end at 900 meets the buffer from 944: max(-44, 0) is 0, so one row is kept and the page
    // still ends.
    const auto row = static_cast<std::uint32_t>(std::max(ch.curr_marker - buffer.base_row, 0));
    if (ch.in_page)
        cut_bottom(buffer, row + 1);
    else
        cut_top(buffer, row);
    const bool ends = ch.in_page;
    ch.in_page = !ch.in_page;
    take_next_marker(ch);
    return {.drop = false, .last = ends};
}

void send_last_rows(std::uint8_t page_side, cutter_channel &ch, bool last)
{
    const pipe_cutter &cutter = cutters[page_side];
    if (!ch.last_rows)
        return;
    cutter.send(page_side, *ch.last_rows, last);
    // The callback has to clear the pointer, which it gets by reference: the next call would
    // otherwise send the same buffer again.
    cutter.recycle(ch.last_rows);
    DBG_ASSERT_TEXT("icebuf==NULL", !ch.last_rows);
}

// Returns false when none was held.
bool channel_flush_icebuf(std::uint8_t page_side, cutter_channel &ch)
{
    icebuf *buffer = icebuf_pop(ch.running);
    if (!buffer)
        return false;
    --ch.num_running;
    // Subtracted before any cut lowers num_rows; otherwise the rows cut off would stay in the sum.
    ch.running_rows -= buffer->num_rows;
    const pipe_cutter &cutter = cutters[page_side];
    // Filled up before the markers are applied, since a page may begin in this very buffer.
    if (!ch.in_page)
        ch.rows_left = cutter.page_rows;
    const auto [drop, last] = apply_marker(ch, *buffer);
    if (drop || ch.rows_left == 0) {
        cutter.recycle(buffer);
    } else {
        if (buffer->num_rows > ch.rows_left)
            cut_bottom(*buffer, ch.rows_left);
        ch.rows_left -= buffer->num_rows;
        send_last_rows(page_side, ch, false);
        ch.last_rows = std::exchange(buffer, nullptr);
    }
    DBG_ASSERT_TEXT("icebuf==NULL", !buffer);
    // Holds for a dropped buffer too. With page_rows 100 and buffers of 64 rows, the second is cut
    // to 36 and waits; a third with the end marker is recycled, and the second leaves here as the
    // last.
    if (last)
        send_last_rows(page_side, ch, true);
    return true;
}

}  // namespace

void pipe_cutter_open(std::uint8_t page_side, std::span<const std::uint8_t> channels,
                      std::uint32_t page_rows, pipe_cutter_send send, pipe_cutter_recycle recycle)
{
    scanlog_print2("%s nc=%d side=%d\n", __func__, channels.size(), page_side);
    pipe_cutter &cutter = cutter_of(page_side);
    DBG_ASSERT_TEXT("!mm->is_open", !cutter.is_open);
    cutter.is_open = true;
    cutter.page_rows = page_rows;
    cutter.send = send;
    cutter.recycle = recycle;
    for (std::uint8_t channel : channels) {
        DBG_ASSERT(channel < MAX_PIPE_CUTTER_CHANNELS);
        cutter_channel &ch = cutter.channels[channel];
        // Clears whatever an earlier scan left in the channel, the list head included, so the list
        // is initialised afterwards.
        ch = {.is_open = true};
        ATInitList(&ch.running);
    }
}

void pipe_cutter_close()
{
    scanlog_print2("%s\n", __func__);
    for_open_channels([](std::uint8_t, cutter_channel &ch) {
        // Held buffers are freed, not recycled, and an unfinished page gets no last rows.
        icebuf_free_list(ch.running, ch.num_running);
        if (ch.last_rows)
            icebuf_free(ch.last_rows);
        ch.is_open = false;
    });
    for (pipe_cutter &cutter : cutters)
        cutter.is_open = false;
}

void pipe_cutter_add_buffer(std::uint8_t page_side, icebuf *&buffer)
{
    pipe_cutter &cutter = cutter_of(page_side);
    DBG_ASSERT_TEXT("mm->is_open", cutter.is_open);
    DBG_ASSERT_TEXT("icebuf->sensor_num==page_side", buffer->sensor_num == page_side);
    DBG_ASSERT_TEXT("channel < MAX_PIPE_CUTTER_CHANNELS",
                    buffer->channel < MAX_PIPE_CUTTER_CHANNELS);
    cutter_channel &ch = cutter.channels[buffer->channel];
    DBG_ASSERT_TEXT("ch->is_open", ch.is_open);
    // Tested before the new rows are counted, and one buffer leaves at most. With 128 rows each,
    // three calls hold 384; the fourth sees 384 > 300, lets the oldest go, and 384 are held again.
    if (ch.running_rows > pipe_cutter_reserve_rows)
        channel_flush_icebuf(page_side, ch);
    // Numbered on arrival, so rows dropped or cut later don't shift the count that markers refer
    // to.
    buffer->base_row = ch.next_base_row;
    ch.next_base_row += static_cast<std::int32_t>(buffer->num_rows);
    ch.running_rows += buffer->num_rows;
    ++ch.num_running;
    icebuf_append(ch.running, std::exchange(buffer, nullptr));
}

void pipe_cutter_add_marker(std::int32_t rownum)
{
    scanlog_print2("%s rownum=%d\n", __func__, rownum);
    for_open_channels([=](std::uint8_t, cutter_channel &ch) {
        const std::int32_t row = rownum + ch.page_side_offset;
        if (ch.has_marker) {
            // A sheet may end above the scan's area: then its page begins with its last row.
            std::int32_t &before = ch.markers.is_empty() ? ch.curr_marker : ch.markers.back();
            // A start at 1000 followed by an end at 900 becomes 900 and 900. A marker that has
            // already taken effect can't be lowered any more.
            before = std::min(before, row);
        }
        ch.markers.push(row);
        if (!ch.has_marker)
            take_next_marker(ch);
    });
}

void pipe_cutter_set_page_side_offset(std::uint8_t page_side, std::int32_t offset)
{
    scanlog_print2("%s side=%d offset=%d\n", __func__, page_side, offset);
    // Has to follow pipe_cutter_open(), which sets the offset of the channels it opens back to 0.
    for (cutter_channel &ch : cutter_of(page_side).channels)
        ch.page_side_offset = offset;
}

// Channel by channel in turn, so that the colours of a row leave together.
void pipe_cutter_flush()
{
    scanlog_print2("%s\n", __func__);
    for (std::uint8_t side = 0; side < MAX_PIPE_CUTTERS; ++side) {
        bool flushed;
        do {
            flushed = false;
            for (cutter_channel &ch : cutters[side].channels) {
                if (ch.is_open && channel_flush_icebuf(side, ch))
                    flushed = true;
            }
        } while (flushed);
    }
}

bool pipe_cutter_has_markers()
{
    bool found = false;
    for_open_channels([&](std::uint8_t, const cutter_channel &ch) { found |= ch.has_marker; });
    return found;
}

unsigned pipe_cutter_count_open_channels(std::uint8_t page_side)
{
    unsigned count = 0;
    for (const cutter_channel &ch : cutter_of(page_side).channels) {
        if (ch.is_open)
            ++count;
    }
    return count;
}
