#include "common/scan/buffers/ice_dma.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"

namespace {

ice_dma_channel &open_channel(ice_dma_mm &mm, std::uint8_t channel)
{
    DBG_ASSERT_VALUE(channel < mm.channels.size(), channel);
    ice_dma_channel &ch = mm.channels[channel];
    DBG_ASSERT_TEXT_VALUE("ch->is_open", ch.is_open, channel);
    return ch;
}

void reset(ice_dma_channel &ch, std::uint8_t number)
{
    ch = {.channel = number};
    for (ATLISTENTRY *list : {&ch.readies, &ch.running, &ch.empties, &ch.orphans})
        ATInitList(list);
}

// Each list with its count.
struct counted_list {
    ATLISTENTRY ice_dma_channel::*list;
    std::int32_t ice_dma_channel::*count;
    const char *check;
};

constexpr counted_list counted_lists[] = {
    {&ice_dma_channel::readies, &ice_dma_channel::num_readies, "cnt==ch->num_readies"},
    {&ice_dma_channel::running, &ice_dma_channel::num_running, "cnt==ch->num_running"},
    {&ice_dma_channel::orphans, &ice_dma_channel::num_orphans, "cnt==ch->num_orphans"},
    {&ice_dma_channel::empties, &ice_dma_channel::num_empties, "cnt==ch->num_empties"},
};

// Returns how many were made.
int add_empties(const ice_dma_mm &mm, ice_dma_channel &ch, int count, icebuf_tag tag)
{
    for (int i = 0; i < count; ++i) {
        icebuf *empty = icebuf_new(tag);
        if (!empty) {
            scanlog_print1("ICE: %s channel %d out of memory at %d of %d\n", mm.name, ch.channel, i,
                           count);
            return i;
        }
        icebuf_append(ch.empties, empty);
        ++ch.num_empties;
    }
    return count;
}

void close_channel(const ice_dma_mm &mm, ice_dma_channel &ch)
{
    DBG_ASSERT_TEXT("!mm->drv->is_enabled( ch->channel )", !mm.drv->is_enabled(ch.channel));
    DBG_ASSERT_TEXT_VALUE("ch->num_running==0", ch.num_running == 0, ch.num_running);
    for (const counted_list &counted : counted_lists)
        icebuf_free_list(ch.*counted.list, ch.*counted.count);
    safetylock_destroy(ch.lock);
    ch.is_open = false;
}

// The driver's buffers belong to the channel: format and sensor come from there.
void adopt(const ice_dma_channel &ch, icebuf &buffer)
{
    buffer.channel = ch.channel;
    buffer.dtype = ch.dtype;
    buffer.sensor_num = ch.sensor_num;
}

void append_ready(ice_dma_channel &ch, icebuf *buffer)
{
    icebuf_append(ch.readies, buffer);
    ++ch.num_readies;
}

// Gives the next ready buffer to the hardware. Returns whether there was one.
bool load_next(const ice_dma_mm &mm, ice_dma_channel &ch)
{
    icebuf *buffer = icebuf_pop(ch.readies);
    if (!buffer) {
        ++ch.no_ready;
        DBG_ASSERT_TEXT_VALUE("ch->num_readies==0", ch.num_readies == 0, ch.num_readies);
        return false;
    }
    --ch.num_readies;
    if (buffer->num_rows == 0)
        buffer->num_rows = std::min(static_cast<std::uint32_t>(ch.pending_rows), buffer->max_rows);
    auto num_rows = static_cast<std::int32_t>(buffer->num_rows);
    ch.running_rows += num_rows;
    if (ch.expected_rows != 0)
        ch.pending_rows -= num_rows;
    DBG_ASSERT_TEXT_VALUE("ch->pending_rows>=0", ch.pending_rows >= 0, ch.pending_rows);
    DBG_ASSERT_TEXT("newbuf->dma_handle!=(dma_addr_t)NULL", buffer->dma_handle != 0);
    DBG_ASSERT_TEXT("ch->num_running < mm->drv->max_queue_depth",
                    ch.num_running < mm.drv->max_queue_depth);
    mm.drv->load(ch.channel, buffer->data, buffer->dma_handle, buffer->num_rows,
                 buffer->bytes_per_row);
    ++ch.loads;
    icebuf_append(ch.running, buffer);
    ++ch.num_running;
    return true;
}

}  // namespace

void ice_dma_post_buffer(const ice_dma_mm &mm, ice_dma_channel &ch, icebuf *done, bool last)
{
    DBG_ASSERT_TEXT("icebuf->sensor_num==ch->sensor_num", done->sensor_num == ch.sensor_num);
    SCANERR scerr =
        scantask_msg_send_nowait({.msgType = mm.drv->msg_data, .param2 = last, .param3 = done});
    if (scerr == SCANERR_NONE) {
        ++ch.msgs;
        return;
    }
    ++ch.msg_drops;
    icebuf_append(ch.orphans, done);
    ++ch.num_orphans;
}

void ice_dma_init(ice_dma_mm &mm, const char *name, const ice_dma_driver &drv,
                  std::span<ice_dma_channel> channels)
{
    DBG_ASSERT_TEXT("drv->msg_data!=0", drv.msg_data != 0);
    DBG_ASSERT_TEXT("drv->reset!=NULL", drv.reset && drv.enable && drv.disable && drv.load &&
                                            drv.start && drv.is_enabled);
    DBG_ASSERT_TEXT("drv->max_queue_depth > 0", drv.max_queue_depth > 0);
    mm = {.channels = channels, .drv = &drv};
    str_copy(mm.name, sizeof mm.name, name);
    for (std::uint8_t number = 0; ice_dma_channel &ch : channels)
        reset(ch, number++);
}

// --- a scan

int ice_dma_open(ice_dma_mm &mm, std::span<const std::uint8_t> channels, int num_empties,
                 std::int32_t total_rows, std::uint32_t bytes_per_row, icebuf_tag tag)
{
    int made = 0;
    for (std::uint8_t number : channels) {
        DBG_ASSERT_TEXT_VALUE("channel < mm->num_channels", number < mm.channels.size(), number);
        ice_dma_channel &ch = mm.channels[number];
        for (const counted_list &counted : counted_lists)
            DBG_ASSERT_TEXT("ATIsListEmpty", ATIsListEmpty(&(ch.*counted.list)));
        reset(ch, number);
        ch.expected_rows = ch.pending_rows = total_rows;
        ch.bytes_per_row = static_cast<std::int32_t>(bytes_per_row);
        safetylock_init(ch.lock);
        ch.is_open = true;
        made = add_empties(mm, ch, num_empties, tag);
    }
    mm.refill_cursor = 0;
    return made;
}

void ice_dma_close(ice_dma_mm &mm)
{
    for (ice_dma_channel &ch : mm.channels) {
        if (ch.is_open)
            close_channel(mm, ch);
    }
}

void ice_dma_cancel(ice_dma_mm &mm)
{
    for (const ice_dma_channel &ch : mm.channels)
        mm.drv->disable(ch.channel);
    for (const ice_dma_channel &ch : mm.channels)
        mm.drv->reset(ch.channel);
    for (ice_dma_channel &ch : mm.channels) {
        if (!ch.is_open)
            continue;
        safetylock_sole_guard guard{ch.lock};
        DBG_ASSERT_TEXT("!mm->drv->is_enabled( ch->channel )", !mm.drv->is_enabled(ch.channel));
        while (icebuf *buffer = icebuf_pop(ch.running)) {
            --ch.num_running;
            auto num_rows = static_cast<std::int32_t>(buffer->num_rows);
            ch.running_rows -= num_rows;
            ch.pending_rows += num_rows;
            append_ready(ch, buffer);
        }
        DBG_ASSERT_TEXT_VALUE("ch->num_running==0", ch.num_running == 0, ch.num_running);
    }
}

void ice_dma_run_forever(ice_dma_mm &mm)
{
    for (ice_dma_channel &ch : mm.channels) {
        if (ch.is_open)
            ch.expected_rows = 0;
    }
}

// --- buffers

int ice_dma_add_buffer(ice_dma_mm &mm, std::uint8_t channel, std::uint8_t *data,
                       std::uint32_t datalen, std::uint32_t rows, std::uint32_t bytes_per_row)
{
    ice_dma_channel &ch = open_channel(mm, channel);
    DBG_ASSERT_TEXT_VALUE("datalen >= rows * bytes_per_row", datalen >= rows * bytes_per_row,
                          datalen);
    icebuf *buffer = icebuf_pop(ch.empties);
    if (!buffer) {
        ++ch.no_empty;
        return -1;
    }
    --ch.num_empties;
    DBG_ASSERT_TEXT("icebuf->data==NULL", !buffer->data && buffer->dma_handle == 0);
    buffer->data = data;
    buffer->datalen = datalen;
    buffer->max_rows = rows;
    buffer->num_rows = 0;
    buffer->bytes_per_row = bytes_per_row;
    adopt(ch, *buffer);
    icebuf_sanity(buffer);
    icebuf_map(*buffer);
    append_ready(ch, buffer);
    return 0;
}

void ice_dma_add_ready(ice_dma_mm &mm, std::uint8_t channel, icebuf *&caller_buffer)
{
    icebuf_sanity(caller_buffer);
    ice_dma_channel &ch = open_channel(mm, channel);
    safetylock_sole_guard guard{ch.lock};
    icebuf *buffer = std::exchange(caller_buffer, nullptr);
    DBG_ASSERT_TEXT("icebuf->data!=NULL", buffer->data && buffer->max_rows != 0);
    adopt(ch, *buffer);
    append_ready(ch, buffer);
}

void ice_dma_add_empty(ice_dma_mm &mm, std::uint8_t channel, icebuf *&caller_buffer)
{
    icebuf_sanity(caller_buffer);
    ice_dma_channel &ch = open_channel(mm, channel);
    safetylock_sole_guard guard{ch.lock};
    icebuf *buffer = std::exchange(caller_buffer, nullptr);
    DBG_ASSERT_TEXT("icebuf->data==NULL", !buffer->data);
    buffer->max_rows = buffer->num_rows = buffer->datalen = 0;
    icebuf_append(ch.empties, buffer);
    ++ch.num_empties;
}

int ice_dma_setup_buffers(ice_dma_mm &mm, std::uint8_t channel, int buffers, std::uint32_t rows,
                          std::uint32_t bytes_per_row)
{
    std::uint32_t size = rows * bytes_per_row;
    scanlog_print2("%s %s channel=%d buffers=%d rows=%d bpr=%d total_bytes=%d\n", __func__, mm.name,
                   channel, buffers, rows, bytes_per_row,
                   static_cast<std::uint32_t>(buffers) * size);
    DBG_ASSERT_TEXT_VALUE("(bytes_per_row & ~ICE_DMA_BYTE_ALIGN_MASK)==0",
                          ICE_DMA_IS_ALIGNED(bytes_per_row), bytes_per_row);
    for (int i = 0; i < buffers; ++i) {
        std::uint8_t *data = ice_dma_alloc(size);
        if (!data) {
            scanlog_print1("%s no memory for buffers at %d of %d\n", __func__, i, buffers);
            return i;
        }
        if (ice_dma_add_buffer(mm, channel, data, size, rows, bytes_per_row) != 0) {
            scanlog_print1("%s channel %d refused buffer at %d of %d\n", __func__, channel, i,
                           buffers);
            scanmem_free(data);
            return i;
        }
    }
    return buffers;
}

void ice_dma_refill(ice_dma_mm &mm, std::uint32_t rows_per_buffer)
{
    scanlog_print2("%s %s rpb=%d\n", __func__, mm.name, rows_per_buffer);
    DBG_ASSERT_TEXT("rows_per_buffer>0", rows_per_buffer > 0);
    auto has_room = [](const ice_dma_channel &ch) { return ch.is_open && ch.num_empties != 0; };
    // One buffer a channel in turn, so that none is left without when memory is short. The next
    // refill begins where this one ends.
    while (std::ranges::any_of(mm.channels, has_room)) {
        ice_dma_channel &ch = mm.channels[mm.refill_cursor];
        mm.refill_cursor = (mm.refill_cursor + 1) % mm.channels.size();
        if (!has_room(ch))
            continue;
        std::uint32_t size = static_cast<std::uint32_t>(ch.bytes_per_row) * rows_per_buffer;
        std::uint8_t *data = ice_dma_alloc(size);
        if (!data) {
            scanlog_print1("no memory for DMA refill channel %d\n", ch.channel);
            break;
        }
        int retcode = ice_dma_add_buffer(mm, ch.channel, data, size, rows_per_buffer,
                                         static_cast<std::uint32_t>(ch.bytes_per_row));
        DBG_ASSERT_VALUE(retcode == 0, retcode);
    }
    for (const ice_dma_channel &ch : mm.channels) {
        if (ch.is_open)
            ice_dma_launch(mm, ch.channel);
    }
}

// --- running

void ice_dma_launch(ice_dma_mm &mm, std::uint8_t channel)
{
    ice_dma_channel &ch = open_channel(mm, channel);
    safetylock_sole_guard guard{ch.lock};
    DBG_ASSERT_TEXT("mm->drv->is_enabled( ch->channel )", mm.drv->is_enabled(ch.channel));
    while (ch.num_running != mm.drv->max_queue_depth && ch.pending_rows != 0 && load_next(mm, ch))
        mm.drv->start(ch.channel);
}

void ice_dma_isr(ice_dma_mm &mm, std::uint8_t channel)
{
    ice_dma_channel &ch = open_channel(mm, channel);
    safetylock_sole_guard guard{ch.lock};
    icebuf *done = icebuf_pop(ch.running);
    DBG_ASSERT_TEXT("ch->num_running > 0", done && ch.num_running > 0);
    --ch.num_running;
    ch.running_rows -= static_cast<std::int32_t>(done->num_rows);
    ch.completed_rows += static_cast<std::int32_t>(done->num_rows);
    DBG_ASSERT_TEXT("ch->running_rows >= 0", ch.running_rows >= 0);
    DBG_ASSERT_TEXT("ch->completed_rows <= ch->expected_rows",
                    ch.expected_rows == 0 || ch.completed_rows <= ch.expected_rows);

    bool loaded = ch.pending_rows > 0 && load_next(mm, ch);
    bool last = ch.pending_rows <= 0 && ch.running_rows <= 0;
    ice_dma_post_buffer(mm, ch, done, last);
    if (loaded)
        mm.drv->start(ch.channel);
}

// --- debugging

void ice_dma_sanity(const ice_dma_mm &mm)
{
    for (const ice_dma_channel &ch : mm.channels) {
        if (!ch.is_open)
            continue;
        for (const counted_list &counted : counted_lists)
            DBG_ASSERT_TEXT(counted.check, ATListCount(&(ch.*counted.list)) == ch.*counted.count);
        DBG_ASSERT_TEXT_VALUE("ch->num_orphans==0", ch.num_orphans == 0, ch.num_orphans);
        DBG_ASSERT_TEXT_VALUE("ch->msg_drops==0", ch.msg_drops == 0, ch.msg_drops);
    }
}

void ice_dma_debug_log(const ice_dma_mm &mm)
{
    scanlog_print1("%s: num_channels=%d maxq=%d\n", mm.name, mm.channels.size(),
                   mm.drv->max_queue_depth);
    for (const ice_dma_channel &ch : mm.channels) {
        if (!ch.is_open)
            continue;
        scanlog_print1("%s[%d]: ch=%d expected_rows=%d pending_rows=%d running_rows=%d "
                       "completed_rows=%d\n",
                       mm.name, ch.channel, ch.channel, ch.expected_rows, ch.pending_rows,
                       ch.running_rows, ch.completed_rows);
        scanlog_print1("%s[%d]: num_readies=%d num_running=%d num_empties=%d num_orphans=%d "
                       "(%d %d %d %d)\n",
                       mm.name, ch.channel, ch.num_readies, ch.num_running, ch.num_empties,
                       ch.num_orphans, ATListCount(&ch.readies), ATListCount(&ch.running),
                       ATListCount(&ch.empties), ATListCount(&ch.orphans));
        scanlog_print1("%s[%d]: sensor=%d no_ready=%d drops=%d loads=%d\n", mm.name, ch.channel,
                       ch.sensor_num, ch.no_ready, ch.msg_drops, ch.loads);
    }
}

void ice_dma_dump_list(const ice_dma_mm &mm, ice_dma_list kind)
{
    DBG_ASSERT_TEXT_VALUE("0", kind >= ICE_DMA_READIES && kind <= ICE_DMA_EMPTIES, kind);
    scanlog_print1("%s %s\n", __func__, mm.name);
    for (const ice_dma_channel &ch : mm.channels) {
        if (!ch.is_open)
            continue;
        const ATLISTENTRY &list = kind == ICE_DMA_READIES   ? ch.readies
                                  : kind == ICE_DMA_RUNNING ? ch.running
                                                            : ch.empties;
        for (ATLISTENTRY *node = ATListHead(&list); node; node = ATListNext(&list, node)) {
            const icebuf *buffer = icebuf::of(node);
            icebuf_sanity(buffer);
            scanlog_print1("icebuf=%p sensor=%d ch=%d base_row=%d num_rows=%d\n", buffer,
                           buffer->sensor_num, ch.channel, buffer->base_row, buffer->num_rows);
        }
    }
}
