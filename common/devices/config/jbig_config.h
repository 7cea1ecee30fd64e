// jbig_config.h: the two JBIG codecs.
#pragma once

#include <cstdint>

struct jbig_block_t {
    std::uint32_t number;
    std::uint32_t base;
    std::uint32_t input_dma_base;
    std::uint32_t output_dma_base;
    unsigned interrupt;
    unsigned input_dma_interrupt;
    unsigned output_dma_interrupt;
};
constexpr unsigned NUM_JBIG_BLOCKS = 2;

// Gives the first of NUM_JBIG_BLOCKS records, which lie one after the other. Returns 0.
int jbig_config(const jbig_block_t **config);
