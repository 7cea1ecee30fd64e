/*
 * Converts image rows on the processor, behind the interface of two DMA managers. Buffers that a
 * manager loads wait in a queue per channel; row_stage_run uses up one row of each side at a time,
 * and only counts the buffers that this finishes. launch then passes them on to ice_dma_isr, one
 * call for each. A stage is opened first, then started, which gives the write side its buffers,
 * and fed through row_stage_add_ready; closing comes last.
 */
#include "common/scan/pipeline/row_stage.h"

#include "common/devices/cpu/cpu_support.h"

namespace {

bool has_rows(row_stage_side::channel_queue &queue)
{
    if (queue.current.left == 0 && !queue.waiting.is_empty())
        queue.current = queue.waiting.pop();
    return queue.current.left > 0;
}

void advance(row_stage_side::channel_queue &queue)
{
    queue.current.next += queue.current.bytes_per_row;
    if (--queue.current.left == 0)
        ++queue.unreported;
}

// Each report may load the next buffer, and so finish more of them.
void report(row_stage_side &side, std::uint8_t channel)
{
    int &unreported = side.queues[channel].unreported;
    while (unreported > 0) {
        // Lowered before the call, because ice_dma_isr may finish another buffer and raise this
        // same counter, which the loop then reads again.
        --unreported;
        ice_dma_isr(side.manager, channel);
    }
}

bool open_side(row_stage_side &side, std::span<const std::uint8_t> channels, int buffers,
               std::int32_t total_rows, std::uint32_t bytes_per_row)
{
    if (ice_dma_open(side.manager, channels, buffers, total_rows, bytes_per_row, side.tag) <= 0)
        return false;
    for (std::uint8_t channel : channels)
        side.queues[channel] = {.enabled = true};
    return true;
}

void launch(row_stage &stage, row_stage_side &side, std::uint8_t channel)
{
    ice_dma_launch(side.manager, channel);
    // A side that gets its next buffer lets the other one go on.
    while (stage.read.queues[channel].unreported + stage.write.queues[channel].unreported > 0) {
        report(stage.read, channel);
        report(stage.write, channel);
    }
}

}  // namespace

void row_stage_run(row_stage &stage, std::uint8_t channel)
{
    auto &from = stage.read.queues[channel], &to = stage.write.queues[channel];
    // The sides count their rows apart, so their buffers may differ in height: one read buffer of
    // 8 rows fills two write buffers of 4, and leaves 1 and 2 to report.
    while (has_rows(from) && has_rows(to)) {
        stage.convert(from.current.next, to.current.next, to.current.bytes_per_row);
        // The row was written through the cache, but a DMA that reads the buffer next sees only
        // memory.
        cpu_dcache_clean_range(to.current.next, to.current.bytes_per_row);
        advance(from);
        advance(to);
    }
}

bool row_stage_open(row_stage &stage, std::span<const std::uint8_t> channels, int buffers,
                    std::int32_t total_rows, std::uint32_t bytes_in, std::uint32_t bytes_out)
{
    return open_side(stage.read, channels, buffers, total_rows, bytes_in) &&
           open_side(stage.write, channels, buffers, total_rows, bytes_out);
}

void row_stage_run_forever(row_stage &stage)
{
    ice_dma_run_forever(stage.read.manager);
    ice_dma_run_forever(stage.write.manager);
}

bool row_stage_start(row_stage &stage, int buffers, std::uint32_t rows_per_buffer)
{
    for (const ice_dma_channel &ch : stage.write.manager_channels) {
        if (!ch.is_open)
            continue;
        if (ice_dma_setup_buffers(stage.write.manager, ch.channel, buffers, rows_per_buffer,
                                  static_cast<std::uint32_t>(ch.bytes_per_row)) <= 0)
            return false;
        launch(stage, stage.write, ch.channel);
    }
    return true;
}

void row_stage_add_ready(row_stage &stage, std::uint8_t channel, icebuf *&buffer)
{
    ice_dma_add_ready(stage.read.manager, channel, buffer);
    launch(stage, stage.read, channel);
}

void row_stage_launch_write(row_stage &stage, std::uint8_t channel)
{
    launch(stage, stage.write, channel);
}

void row_stage_cancel(row_stage &stage)
{
    ice_dma_cancel(stage.read.manager);
    ice_dma_cancel(stage.write.manager);
}

void row_stage_close(row_stage &stage)
{
    for (row_stage_side *side : {&stage.read, &stage.write}) {
        for (const ice_dma_channel &ch : side->manager_channels) {
            // Disabling empties the channel's queue, so the stage holds no pointers into buffers
            // any more when the manager is checked and closed.
            if (ch.is_open)
                side->manager.drv->disable(ch.channel);
        }
        ice_dma_sanity(side->manager);
        ice_dma_close(side->manager);
    }
}
