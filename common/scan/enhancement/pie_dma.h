// pie_dma.h: how rows come into PIE and leave it: three read channels, one for each plane, and one
// write channel. Each has a ring of 16 descriptors.
//
// The managers "pierdma" and "piewdma" put the channels under the buffers of
// common/scan/buffers, for self-tests. Scans go through piems_dma.h, which drives the same
// channels.
//
// Channel numbers out of range, a full ring and a DMA error are programming errors.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/ice_dma.h"

enum scan_pieout : std::uint8_t;

constexpr std::uint8_t PIE_RDMA_NUM_CHANNELS = 3;
constexpr std::uint8_t PIE_WDMA_NUM_CHANNELS = 1;
constexpr int MAX_PIE_DMA_DESCRIPTORS = 16;

// The messages for finished buffers: see ice_dma_isr().
constexpr std::uint32_t SMSG_PIE_RDMA_DATA = 1;
constexpr std::uint32_t SMSG_PIE_WDMA_DATA = 2;

int pie_ddma_max_descriptors();
bool pie_rdma_channel_is_valid(std::uint8_t channel);

// --- the managers: open them here, and use them through ice_dma_...()

ice_dma_mm &pie_rdma_manager();
ice_dma_mm &pie_wdma_manager();
void pie_rdma_onetime_init();
void pie_wdma_onetime_init();
// Open the channels with `num_empties` buffer descriptors each, for a scan of so many rows (0: no
// end). Return how many descriptors the last channel got, fewer or 0 when memory is short. Even
// then they must be closed.
int pie_rdma_open(std::span<const std::uint8_t> channels, int num_empties, int total_rows,
                  std::uint32_t bytes_per_row);
int pie_wdma_open(std::span<const std::uint8_t> channels, int num_empties, int total_rows,
                  std::uint32_t bytes_per_row);
// The channels must be disabled.
void pie_rdma_close();
void pie_wdma_close();

// --- the channels

const ice_dma_driver &pie_rdma_get_driver();
const ice_dma_driver &pie_wdma_get_driver();

// Allocate and free a channel's ring. Return 0, or -1 when memory is short.
int pie_rdma_open_channel(std::uint8_t channel);
int pie_wdma_open_channel(std::uint8_t channel);
void pie_rdma_close_channel(std::uint8_t channel);
void pie_wdma_close_channel(std::uint8_t channel);

void pie_rdma_channel_enable(std::uint8_t channel);
void pie_wdma_channel_enable(std::uint8_t channel);
void pie_rdma_channel_disable(std::uint8_t channel);
void pie_wdma_channel_disable(std::uint8_t channel);
bool pie_rdma_channel_is_enabled(std::uint8_t channel);
bool pie_wdma_channel_is_enabled(std::uint8_t channel);

// Queue rows for the block, which lie at the bus address `dar`. Those to read may lie in two
// places; when they don't, `dar2` and `rows2` are 0.
void pie_rdma_channel_load2(std::uint8_t channel, std::uint32_t dar1, std::uint32_t rows1,
                            std::uint32_t dar2, std::uint32_t rows2, std::uint32_t bytes_per_row);

void pie_wdma_channel_load(std::uint8_t channel, std::uint32_t dar, std::uint32_t rows,
                           std::uint32_t bytes_per_row);
// Start a channel on what was queued.
void pie_rdma_channel_start(std::uint8_t channel);
void pie_wdma_channel_start(std::uint8_t channel);

// Whether the block has nothing to do in that direction.
bool pie_rdma_block_is_idle();
bool pie_wdma_block_is_idle();

// Open several channels at once, with results as for one. `completion` is called in the interrupt,
// for each finished transfer.
using pie_dma_completion = void (*)(std::uint8_t channel);
int pie_rdma_open_channels(std::span<const std::uint8_t> channels, pie_dma_completion completion);
int pie_wdma_open_channels(std::span<const std::uint8_t> channels, pie_dma_completion completion);
// All of a direction. They must be disabled.
void pie_rdma_close_channels();
void pie_wdma_close_channels();

// Reset all channels of a direction, and its packer.
void pie_rdma_reset();
void pie_wdma_reset();

// How rows lie in memory that PIE reads: in samples of 8 or 16 bits, as PIE_PIXEL_MONO or
// PIE_PIXEL_PLANE. Returns the register's code for the bits.
std::uint32_t pie_pogo_config(int sample_bits, scan_pieout layout);
// How they lie in memory that it writes. `pieout` is any but PIE_PIXEL_PLANE.
void pie_depogo_config(scan_pieout pieout, std::uint32_t strip_rows_out, std::uint32_t pixels_out);
// Whether the scaler interpolates, or changes the number of rows.
void pie_depogo_set_scaled(bool on);

// Serves the channels that PIE's interrupt register names.
void pie_dma_isr(std::uint32_t pending);

void pie_rdma_dump();
void pie_wdma_dump();
void pie_dma_dump_counters();
