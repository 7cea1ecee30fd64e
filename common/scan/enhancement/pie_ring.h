// pie_ring.h: the descriptors of one of PIE's DMA channels, for its driver.
//
// They stand in a ring. A descriptor is free (its address is 0), loaded, finished by the block,
// which clears the owner bit, and free again when the interrupt handler has retired it.
#pragma once

#include <cstdint>

struct pie_dma_descriptor {
    std::uint32_t config_flags;
    std::uint32_t len;       // in bytes, of both parts
    std::uint32_t src_addr;  // where the first part begins, also when the block writes
    std::uint32_t next_descriptor_addr;
    // First and last byte of each part. The second part is all 0 when there is none.
    std::uint32_t dar1_start, dar1_end;
    std::uint32_t dar2_start, dar2_end;
};

struct pie_ddma_channel {
    std::uint8_t channel;
    bool is_open;
    std::int32_t num_descriptors;  // in the ring
    std::int32_t num_running;      // loaded, and not retired
    pie_dma_descriptor *desc_list;
    pie_dma_descriptor *head_desc;  // the oldest that is loaded, or else the next to be
    pie_dma_descriptor *tail_desc;  // the newest that was loaded
};

// Rows that lie one after another, from a bus address on.
struct pie_dma_rows {
    std::uint32_t address = 0;
    std::uint32_t rows = 0;
};

// Makes the ring, of MAX_PIE_DMA_DESCRIPTORS. Returns 0, or -1 when memory is short.
int pie_ddma_channel_open(std::uint8_t channel, pie_ddma_channel *ring);
// Frees the ring. Does nothing when it isn't open.
void pie_ddma_channel_close(pie_ddma_channel *ring);
// Loads one transfer. `second` is {} when its rows lie in one place. Halts when no descriptor is
// free.
void pie_ddma_load(pie_ddma_channel *ring, pie_dma_rows first, pie_dma_rows second,
                   std::uint32_t bytes_per_row);
// Starts the oldest loaded transfer. The channel, whose registers begin at `udma`, must be idle.
void pie_ddma_start(const pie_ddma_channel *ring, std::uint32_t udma);
// For the interrupt handler: retires what the block has finished, and calls `completion` for each
// transfer.
void pie_ddma_isr(pie_ddma_channel *ring, void (*completion)(std::uint8_t channel));
// Whether the oldest descriptor waits for the block.
bool pie_ddma_is_loaded(const pie_ddma_channel *ring);
// Prints the descriptors of an open ring on the console.
void pie_dma_desc_chain_dump(const pie_ddma_channel *ring);
