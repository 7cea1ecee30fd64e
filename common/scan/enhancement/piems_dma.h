// piems_dma.h: the multi-strip DMA. It cuts the buffers that come from the sensor into PIE's
// overlapping strips, and puts the strips that come out into the client's buffers.
//
// A strip may lie across two buffers. Each channel has at most one strip in the block; when that is
// finished, a message makes the scan task load the next: SMSG_PIEMS_RDMA_LAUNCH and
// SMSG_PIEMS_WDMA_LAUNCH, with the bank and the channel, answered by piems_rdma_strip_done() and
// piems_wdma_strip_done() (through piemux.h). Buffers come back in messages SMSG_PIE_RDMA_DATA and
// SMSG_PIE_WDMA_DATA, as soon as no later strip needs them.
//
// A bank holds what belongs to one sensor. Scans use the first alone. Setting up, cancelling and
// closing act on all open banks, and the other operations on the current one where nothing else is
// said. All of them run in the scan task, with PIE's interrupts off where they change lists while
// channels run.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/icebuf.h"

constexpr std::uint8_t PIEMS_NUM_BANKS = 2;

// A read channel that waits for rows keeps up to this many buffers.
constexpr int PIEMS_RDMA_KEPT_BUFFERS = 4;

// A strip was finished: param1 is the bank, param2 the channel.
constexpr std::uint32_t SMSG_PIEMS_RDMA_LAUNCH = 3;
constexpr std::uint32_t SMSG_PIEMS_WDMA_LAUNCH = 4;

// Once, at the start, in this order.
void piems_rdma_init();
void piems_wdma_init();

// --- setting up, for each scan in this order

// Makes the first bank the current one, too.
void piems_dma_open_bank(std::uint8_t banknum);
void piems_dma_close_bank(std::uint8_t banknum);  // at the very end
void piems_dma_set_bank(std::uint8_t banknum);

// Open the channels of all open banks, with `num_empties` buffer descriptors each, for so many
// rows. PIE reads, or at most writes, `strip_size` of them at a time. Return how many descriptors a
// channel got; 0 and -1 mean that memory is short. What was opened until then is closed as usual.
int piems_rdma_open(std::span<const std::uint8_t> channels, int num_empties, int total_rows,
                    std::uint32_t bytes_per_row, int strip_size);
int piems_wdma_open(std::span<const std::uint8_t> channels, int num_empties, int total_rows,
                    std::uint32_t bytes_per_row, int strip_size);

// The scaler takes strips of `scaler_strip_size` rows. For the rest see pie_strip_predictor_init().
void piems_rdma_set_scaler_strip(int scaler_strip_size, int y_numer, int y_denom,
                                 std::uint32_t y_scale);
void piems_wdma_set_scaler_strip(int scaler_strip_size, int y_numer, int y_denom,
                                 std::uint32_t y_scale);
// The colour shift and the filter need rows around each strip.
void piems_rdma_set_cs_pad();
void piems_rdma_set_mf_pad();
// The page row that each channel's first buffer begins with. With the filter, -pie_filter_rows / 2.
void piems_rdma_set_first_rows(const std::int32_t *rows);
// The number of rows isn't known: the channels go on until they are cancelled.
void piems_rdma_run_forever();
void piems_wdma_run_forever();

// --- buffers. Each must hold a strip.

// Take the data over. Return 0, or -1 when the channel has no descriptor left.
int piems_rdma_add_buffer(std::uint8_t channel, std::uint8_t *data, std::uint32_t datalen,
                          std::uint32_t rows, std::uint32_t bytes_per_row);
int piems_wdma_add_buffer(std::uint8_t channel, std::uint8_t *data, std::uint32_t datalen,
                          std::uint32_t rows, std::uint32_t bytes_per_row);
// The first two take over a descriptor that has a buffer, the others one that has none. All clear
// the caller's pointer. piems_wdma_add_ready() uses the bank of the buffer's sensor.
void piems_rdma_add_ready(std::uint8_t channel, icebuf *&buffer);
void piems_wdma_add_ready(std::uint8_t channel, icebuf *&buffer);
void piems_rdma_add_empty(std::uint8_t channel, icebuf *&descriptor);
void piems_wdma_add_empty(std::uint8_t channel, icebuf *&descriptor);
// Allocates buffers for all descriptors for writing that have none, as far as memory lasts, and
// launches their channels.
void piems_wdma_refill(std::uint32_t rows_per_buffer);
// Allocates so many buffers. Returns how many the channel got.
int piems_wdma_setup_buffers(std::uint8_t channel, int buffers, std::uint32_t rows,
                             std::uint32_t bytes_per_row);

// --- running: first enable the channels (pie_dma.h)

// Load the channel's next strip, if PIE has none of it and there are buffers.
void piems_rdma_launch(std::uint8_t channel);
void piems_wdma_launch(std::uint8_t channel);
void piems_rdma_launch_all();
void piems_wdma_launch_all();
void piems_rdma_strip_done(std::uint8_t channel);
void piems_wdma_strip_done(std::uint8_t channel);

// Whether PIE has no strip, and all that it has finished went through piems_..._strip_done().
bool piems_rdma_is_idle();
bool piems_wdma_is_idle();
// Whether no channel has a buffer, ready or running.
bool piems_rdma_is_empty();
bool piems_wdma_is_empty();
// Whether a bank has rows that PIE hasn't finished.
bool piems_bank_has_rows(std::uint8_t banknum);
// Between these no new strip begins.
void piems_hold();
void piems_release();

// --- the end

// Stop the channels, which keep their buffers.
void piems_rdma_cancel();
void piems_wdma_cancel();
// Free the buffers. The channels must be disabled.
void piems_rdma_close();
void piems_wdma_close();

// Halt when the lists are inconsistent, or a message found no room.
void piems_rdma_sanity();
void piems_wdma_sanity();
void piems_rdma_debug_log();
void piems_wdma_debug_log();
