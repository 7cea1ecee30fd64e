// pipe_buffers.cpp: what becomes of a buffer when its rows have been used.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/scan/buffers/ice_dma.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/enhancement/piems_dma.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/pipeline/fw_margin.h"
#include "common/scan/pipeline/piehp.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"

namespace {

// A stage that owns buffers.
struct producer {
    pipe_stage stage;
    const char *name;
    void (*add_ready)(std::uint8_t channel, icebuf *&buffer);
    void (*add_empty)(std::uint8_t channel, icebuf *&buffer);
    void (*launch)(std::uint8_t channel);
    void (*refill)(std::uint32_t rows_per_buffer);
};

template <ice_dma_mm &(*manager)()>
constexpr producer with_manager(pipe_stage stage, const char *name, void (*launch)(std::uint8_t))
{
    return {stage,
            name,
            [](std::uint8_t channel, icebuf *&buffer) {
                ice_dma_add_ready(manager(), channel, buffer);
            },
            [](std::uint8_t channel, icebuf *&buffer) {
                ice_dma_add_empty(manager(), channel, buffer);
            },
            launch,
            [](std::uint32_t rows_per_buffer) { ice_dma_refill(manager(), rows_per_buffer); }};
}

template <row_stage &stage>
ice_dma_mm &get_write_manager()
{
    return stage.write.manager;
}

template <row_stage &stage>
constexpr producer with_row_stage(pipe_stage number, const char *name)
{
    return with_manager<get_write_manager<stage>>(
        number, name, [](std::uint8_t channel) { row_stage_launch_write(stage, channel); });
}

constexpr producer producers[] = {
    with_manager<pic_wdma_get_manager>(
        stage_pic, "pic",
        [](std::uint8_t channel) { ice_dma_launch(pic_wdma_get_manager(), channel); }),
    with_row_stage<fw_margin>(stage_margins_write, "fwmargin"),
    {stage_pie_write, "pie", piems_wdma_add_ready, piems_wdma_add_empty, piems_wdma_launch,
     piems_wdma_refill},
    with_row_stage<piehp>(stage_halftone_write, "piehp"),
};

const producer &producer_of(pipe_stage stage)
{
    auto found = std::ranges::find(producers, stage, &producer::stage);
    DBG_ASSERT_VALUE(found != std::end(producers), stage);
    return *found;
}

// Gives a buffer back to its stage, with new memory if it has none. Returns false when there is no
// memory: the stage can't write to it yet.
bool pipe_topoff(const producer &to, icebuf *&buffer)
{
    const std::uint8_t channel = buffer->channel;
    buffer->num_rows = 0;
    if (!buffer->data) {
        if (scan_get_debug_flags() & SCAN_CONFIG_PIPEDRAIN) {
            scanlog_print2("%s allowing the pipe to drain,scan_config=0x%x\n", __func__,
                           scan_get_debug_flags());
            to.add_empty(channel, buffer);
            scanpipe.lacks_memory = true;
            return false;
        }
        buffer->data = ice_dma_alloc(buffer->datalen);
        if (!buffer->data) {
            scanlog_print1("%s no memory for pipe_topoff:heapfree=%d,datalen=%d\n", to.name,
                           scanmem_get_free(), buffer->datalen);
            to.add_empty(channel, buffer);
            scanpipe.lacks_memory = true;
            return false;
        }
        icebuf_map(*buffer);
    }
    to.add_ready(channel, buffer);
    return true;
}

// Whether there is memory for one of the last stage's buffers. Asks for it, so that whoever can
// give memory back learns of a failure.
bool has_memory()
{
    return mem_owner<std::uint8_t>{
               ice_dma_alloc(scanpipe.last_rows_per_buffer * scanpipe.final_width)} != nullptr;
}

void refill_last_stage()
{
    const producer &last = producer_of(scanpipe.last_stage);
    if (last.stage != stage_pic) {
        pipe_lists_guard guard;
        last.refill(scanpipe.last_rows_per_buffer);
        return;
    }
    // The command queue has to know of each buffer, so they are refilled one by one.
    ice_dma_mm &mm = pic_wdma_get_manager();
    for (std::uint8_t channel : scanpipe.stages[stage_pic].channels) {
        while (mm.channels[channel].num_empties > 0) {
            {
                pipe_lists_guard guard;
                if (ice_dma_setup_buffers(mm, channel, 1, scanpipe.pic_rows_per_buffer,
                                          scanpipe.pic_bytes_per_row) != 1)
                    return;
                ice_dma_launch(mm, channel);
            }
            pipe_add_cmdq_rows(channel);
        }
    }
}

}  // namespace

void pipe_recycle(pipe_stage stage, icebuf *&buffer)
{
    const producer &to = producer_of(stage);
    const std::uint8_t channel = buffer->channel;
    bool has_room;
    {
        pipe_lists_guard guard;
        has_room = pipe_topoff(to, buffer);
        DBG_ASSERT_TEXT("icebuf==NULL", !buffer);
        to.launch(channel);
    }
    if (stage == stage_pic && has_room)
        pipe_add_cmdq_rows(channel);
}

void pipe_add_cmdq_rows(std::uint8_t channel)
{
    if (scanpipe.no_cmdq)
        return;
    scan_interrupt_guard guard;
    scan_cmdq_add_rows(channel, static_cast<std::uint16_t>(scanpipe.pic_rows_per_buffer));
}

void pipe_refill()
{
    if (has_memory())
        refill_last_stage();
    scanpipe.lacks_memory = !has_memory();
}

void pipe_send_rows(std::uint8_t page_side, icebuf &buffer, bool last)
{
    DBG_ASSERT_TEXT("icebuf->dtype > 0", buffer.dtype > 0);
    icebuf_unmap(buffer);
    scan_rows rows{.data = buffer.data,
                   .rows = buffer.num_rows,
                   .max_rows = buffer.max_rows,
                   .type = buffer.dtype,
                   .page_side = page_side,
                   .last = last};
    buffer.data = nullptr;
    scanlib_msg_plane_data(rows);
}

void pipe_send_copy(const icebuf &buffer, bool last)
{
    constexpr std::uint32_t rows_less_each_time = 6;
    ice_dma_invalidate(buffer.data, buffer.num_rows * buffer.bytes_per_row);
    for (std::uint32_t rows = buffer.num_rows; rows > 0;
         rows -= std::min(rows, rows_less_each_time)) {
        const std::uint32_t datalen = rows * buffer.bytes_per_row;
        icebuf copy = buffer;
        copy.data = ice_dma_alloc(datalen);
        if (!copy.data) {
            scanlog_print1(
                "dup_data_to_scanman unable to clone buffer num_rows=%d datalen=%d freemem=%d\n",
                rows, datalen, scanmem_get_free());
            continue;
        }
        std::memcpy(copy.data, buffer.data, datalen);
        copy.num_rows = copy.max_rows = rows;
        copy.datalen = datalen;
        pipe_send_rows(buffer.sensor_num, copy, last);
        return;
    }
    scanlog_print1(
        "dup_data_to_scanman giving up; unable to clone buffer num_rows=%d datalen=%d freemem=%d\n",
        buffer.num_rows, buffer.num_rows * buffer.bytes_per_row, scanmem_get_free());
}
