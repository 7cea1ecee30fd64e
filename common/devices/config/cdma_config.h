// cdma_config.h: the central DMA controller.
#pragma once

#include <cstdint>

struct cdma_block_t {
    std::uint32_t number_of_channels;
    std::uint32_t base;
    std::uint32_t channel_stride;
    const int *channel_interrupts;  // -1: none of its own
};
// Returns 0.
int cdma_config(const cdma_block_t **config);
