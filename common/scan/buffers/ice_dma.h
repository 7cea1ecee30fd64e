// ice_dma.h: the DMA channels of a block of the scan pipeline.
//
// Each DMA driver has one manager. A channel's buffers go from its empty descriptors to ready ones,
// which have data; on to the hardware; and then with a message to the scan task, whose receiver
// owns them.
//
//     empties --add_buffer--> readies --launch, isr--> running --isr--> message
//
// The scan task calls these functions, and keeps the channel's interrupt masked meanwhile: a
// channel that is in use on both sides at once halts.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/icebuf.h"
#include "common/scan/buffers/safetylock.h"
#include "common/scan/support/scan_msg.h"

struct ice_dma_driver {
    std::uint32_t msg_data;  // the type of the message for a finished buffer
    void (*reset)(std::uint8_t channel);
    void (*enable)(std::uint8_t channel);
    void (*disable)(std::uint8_t channel);
    // Queues a buffer in the hardware.
    void (*load)(std::uint8_t channel, std::uint8_t *data, std::uint32_t dma_handle,
                 std::uint32_t num_rows, std::uint32_t bytes_per_row);
    // Starts the channel on its queue, or lets it go on.
    void (*start)(std::uint8_t channel);
    bool (*is_enabled)(std::uint8_t channel);
    std::int32_t max_queue_depth;  // buffers in the hardware's queue
};

struct ice_dma_channel {
    std::uint8_t channel;
    bool is_open;
    std::int32_t expected_rows;  // in this scan; 0: no end
    std::int32_t pending_rows;   // not yet given to the hardware; stays the same without an end
    std::int32_t running_rows;   // in the hardware; but see piems_running_strips()
    std::int32_t completed_rows;
    ATLISTENTRY readies, running, empties;
    ATLISTENTRY orphans;  // done, but the message found no room
    std::int32_t num_readies, num_running, num_empties, num_orphans;
    std::int32_t no_ready;   // how often a buffer was missing
    std::int32_t msgs;       // sent
    std::int32_t msg_drops;  // not sent
    std::int32_t loads;
    std::int32_t no_empty;  // how often a descriptor was missing
    std::int32_t bytes_per_row;
    safetylock lock;
    scan_data_type dtype;  // the owner sets these two after opening; buffers take them over
    std::uint8_t sensor_num;
};

struct ice_dma_mm {
    char name[13];
    std::span<ice_dma_channel> channels;
    std::size_t refill_cursor;  // the channel whose turn it is in ice_dma_refill()
    const ice_dma_driver *drv;
};

// Once, at the start.
void ice_dma_init(ice_dma_mm &mm, const char *name, const ice_dma_driver &drv,
                  std::span<ice_dma_channel> channels);

// --- for each scan: open, add buffers, launch; and at the end close, after a cancel if it runs

// Opens these channels with `num_empties` empty descriptors each. Returns how many the last one
// got, fewer when memory is short.
int ice_dma_open(ice_dma_mm &mm, std::span<const std::uint8_t> channels, int num_empties,
                 std::int32_t total_rows, std::uint32_t bytes_per_row, icebuf_tag tag);
void ice_dma_close(ice_dma_mm &mm);
// Stops all channels. The buffers in the hardware are ready ones again.
void ice_dma_cancel(ice_dma_mm &mm);
// The channels, opened with `total_rows` above 0, go on until they are cancelled.
void ice_dma_run_forever(ice_dma_mm &mm);

// Puts data in an empty descriptor, and takes it over. Returns 0, or -1 when none is left: the data
// stays the caller's then.
int ice_dma_add_buffer(ice_dma_mm &mm, std::uint8_t channel, std::uint8_t *data,
                       std::uint32_t datalen, std::uint32_t rows, std::uint32_t bytes_per_row);
// Take over a descriptor with data, and one without.
void ice_dma_add_ready(ice_dma_mm &mm, std::uint8_t channel, icebuf *&buffer);
void ice_dma_add_empty(ice_dma_mm &mm, std::uint8_t channel, icebuf *&buffer);
// Adds `buffers` new buffers of `rows` rows each. Returns how many the channel got.
int ice_dma_setup_buffers(ice_dma_mm &mm, std::uint8_t channel, int buffers, std::uint32_t rows,
                          std::uint32_t bytes_per_row);
// Gives data to all empty descriptors of all channels, as far as memory lasts, and launches them.
void ice_dma_refill(ice_dma_mm &mm, std::uint32_t rows_per_buffer);

// Loads ready buffers into the hardware and starts it.
void ice_dma_launch(ice_dma_mm &mm, std::uint8_t channel);
// The channel's oldest running buffer is done. For interrupt handlers, and for drivers whose
// hardware is software. In the message, param3 is the icebuf.
void ice_dma_isr(ice_dma_mm &mm, std::uint8_t channel);
// Whether such a message brings the channel's last buffer of the scan.
inline bool ice_dma_is_last(const scan_msg_t &message)
{
    return message.param2 != 0;
}

// Sends a finished buffer to the scan task. For drivers that keep the running ones themselves.
void ice_dma_post_buffer(const ice_dma_mm &mm, ice_dma_channel &ch, icebuf *done, bool last);

// --- debugging

void ice_dma_sanity(const ice_dma_mm &mm);
void ice_dma_debug_log(const ice_dma_mm &mm);
enum ice_dma_list : int { ICE_DMA_READIES = 1, ICE_DMA_RUNNING = 2, ICE_DMA_EMPTIES = 3 };
void ice_dma_dump_list(const ice_dma_mm &mm, ice_dma_list kind);
