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

struct ice_dma_driver;
struct ice_dma_mm;

constexpr std::uint8_t PIE_RDMA_NUM_CHANNELS = 3;
constexpr std::uint8_t PIE_WDMA_NUM_CHANNELS = 1;
constexpr int MAX_PIE_DMA_DESCRIPTORS = 16;

int pie_ddma_max_descriptors();
bool pie_rdma_channel_is_valid(std::uint8_t channel);

// --- the managers: open them here, and use them through ice_dma_...()

ice_dma_mm *pie_rdma_manager();
ice_dma_mm *pie_wdma_manager();
void pie_rdma_onetime_init();
void pie_wdma_onetime_init();
// Return the number of buffer descriptors for the last channel, or 0 when memory is short.
int pie_rdma_open(const std::uint8_t *channels, int count, int num_empties, int total_rows,
                  int bytes_per_row);
int pie_wdma_open(const std::uint8_t *channels, int count, int num_empties, int total_rows,
                  int bytes_per_row);
// The channels must be disabled.
void pie_rdma_close();
void pie_wdma_close();

// --- the channels

ice_dma_driver *pie_rdma_get_driver();
ice_dma_driver *pie_wdma_get_driver();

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

// Queues rows that lie in two places. The second may be empty.
void pie_rdma_channel_load2(std::uint8_t channel, std::uint32_t dar1, std::uint32_t rows1,
                            std::uint32_t dar2, std::uint32_t rows2, std::uint32_t bytes_per_row);

// Reset all channels of a direction, and its packer.
void pie_rdma_reset();
void pie_wdma_reset();

// How rows lie in memory before and after: see pieout_t. Returns the code for the sample's depth.
std::uint32_t pie_pogo_config(int sample_bits, int layout);
void pie_depogo_config(int cmode, int pieout, std::uint32_t strip_rows_out,
                       std::uint32_t pixels_out);
void pie_depogo_set_scaled(bool on);

// Serves the channels that PIE's interrupt register names.
void pie_dma_isr(std::uint32_t pending);

void pie_rdma_dump();
void pie_wdma_dump();
void pie_dma_dump_counters();
