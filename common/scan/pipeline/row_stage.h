// row_stage.h: a stage of the pipeline that the processor does itself, row by row.
//
// To the pipeline it looks like a block with a read and a write DMA: each side is a manager
// (ice_dma.h), whose "hardware" is a queue of buffers. row_stage_start(), row_stage_add_ready() and
// row_stage_launch_write() convert rows while both sides have a buffer, and then send the messages
// of the finished buffers. Don't call ice_dma_launch() instead: it converts rows too, but sends no
// messages.
//
// All of it runs on the scan task.
#pragma once

#include <cstdint>
#include <span>

#include "common/devices/cpu/cpu_support.h"
#include "common/scan/buffers/ice_dma.h"
#include "common/scan/mechanism/ring.h"
#include "common/scan/pipeline/pipe_parts.h"

constexpr int row_stage_queue_depth = 2;  // buffers that a channel has at a time

struct row_stage_side {
    struct rows {
        std::uint8_t *next = nullptr;
        std::uint32_t left = 0;
        std::uint32_t bytes_per_row = 0;
    };
    struct channel_queue {
        bool enabled = false;
        rows current;  // none are left: take the next
        ring<rows, row_stage_queue_depth + 1> waiting;
        int unreported = 0;  // finished buffers whose messages are still to be sent
    };

    icebuf_tag tag;  // of its buffers
    ice_dma_mm manager;
    ice_dma_channel manager_channels[pipe_most_channels];
    channel_queue queues[pipe_most_channels];
};

struct row_stage {
    void (*convert)(const std::uint8_t *from, std::uint8_t *to, std::uint32_t to_bytes);
    row_stage_side read, write;
};

// Converts what both sides of the channel have.
void row_stage_run(row_stage &stage, std::uint8_t channel);

// Opens both sides, with descriptors for `buffers` buffers a channel, but still without buffers.
// The owner may set the data types of the write side's channels then. Returns false when memory is
// short.
bool row_stage_open(row_stage &stage, std::span<const std::uint8_t> channels, int buffers,
                    std::int32_t total_rows, std::uint32_t bytes_in, std::uint32_t bytes_out);
// After opening: drops the limit of `total_rows`, so that the stage goes on until it is cancelled.
void row_stage_run_forever(row_stage &stage);
// Gives the write side its buffers, and starts it. Returns false when memory is short.
bool row_stage_start(row_stage &stage, int buffers, std::uint32_t rows_per_buffer);
// Takes a buffer of rows to convert.
void row_stage_add_ready(row_stage &stage, std::uint8_t channel, icebuf *&buffer);
// Goes on converting after the write side got buffers back.
void row_stage_launch_write(row_stage &stage, std::uint8_t channel);
// Both sides, when they are open.
void row_stage_cancel(row_stage &stage);
void row_stage_close(row_stage &stage);

// The driver of one side of one stage.
template <row_stage &stage, row_stage_side row_stage::*side, std::uint32_t message>
constexpr ice_dma_driver row_stage_driver{
    .msg_data = message,
    .reset = [](std::uint8_t) {},
    .enable = [](std::uint8_t channel) { (stage.*side).queues[channel].enabled = true; },
    .disable =
        [](std::uint8_t channel) {
            // What was queued is the manager's again.
            (stage.*side).queues[channel] = {};
        },
    .load =
        [](std::uint8_t channel, std::uint8_t *data, std::uint32_t, std::uint32_t num_rows,
           std::uint32_t bytes_per_row) {
            cpu_dcache_invalidate_range(data, num_rows * bytes_per_row);
            (stage.*side).queues[channel].waiting.push({data, num_rows, bytes_per_row});
        },
    .start = [](std::uint8_t channel) { row_stage_run(stage, channel); },
    .is_enabled = [](std::uint8_t channel) { return (stage.*side).queues[channel].enabled; },
    .max_queue_depth = row_stage_queue_depth,
};

// Once, at the start.
template <row_stage &stage, std::uint32_t read_message, std::uint32_t write_message>
void row_stage_init(const char *read_name, const char *write_name)
{
    ice_dma_init(stage.read.manager, read_name,
                 row_stage_driver<stage, &row_stage::read, read_message>,
                 stage.read.manager_channels);
    ice_dma_init(stage.write.manager, write_name,
                 row_stage_driver<stage, &row_stage::write, write_message>,
                 stage.write.manager_channels);
}
