// ddma.h: descriptors in memory, from which several DMA engines of the scanner take their work.
//
// An engine's channel has a ring of them. The buffers that were loaded and aren't finished stand
// from the head to the tail, and the engine stops behind the tail.
#pragma once

#include <cstdint>

#include "common/scan/buffers/safetylock.h"
#include "common/scan/support/scan_errors.h"

constexpr std::uint32_t DDMA_DESCRIPTOR_CONFIG_STOP = 1u << 0;   // the last one for now
constexpr std::uint32_t DDMA_DESCRIPTOR_CONFIG_INT = 1u << 1;    // interrupt when it is finished
constexpr std::uint32_t DDMA_DESCRIPTOR_CONFIG_FIRST = 1u << 6;  // of a chain
// The engine clears this bit when it has finished the buffer.
constexpr std::uint32_t DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK = 1u << 16;
// A free descriptor also counts as the engine's, so that ddma_channel_retire() stops there.
constexpr std::uint32_t ddma_free_flags =
    DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK | DDMA_DESCRIPTOR_CONFIG_INT;

// One cache line. Addresses are the hardware's, which are the processor's too.
struct alignas(32) ddma_descriptor {
    std::uint32_t config_flags;
    std::uint32_t src_addr;  // the buffer, for both directions; 0: free
    std::uint32_t length;    // in bytes
    std::uint32_t dma_next_descriptor_addr;
    // The driver's own links, address and copy of src_addr. The engine doesn't read them.
    std::uint32_t fw_prev_descriptor_addr;
    std::uint32_t fw_next_descriptor_addr;
    std::uint32_t dma_ptr_self;
    std::uint32_t fw_src_addr;

    ddma_descriptor *next() const;
    bool is_owned_by_block() const { return config_flags & DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK; }
};
static_assert(sizeof(ddma_descriptor) == 32);

// After a change, before the engine reads the descriptor.
void ddma_descriptor_flush(ddma_descriptor *desc);
// Before a look at what the engine may have changed.
void ddma_descriptor_invalidate(const ddma_descriptor *desc);
void ddma_descriptor_dump(const ddma_descriptor *desc);
// A descriptor without a ring. Returns SCANERR_OUT_OF_MEMORY, with null, when memory is short.
SCANERR ddma_descriptor_alloc_single(ddma_descriptor *&desc);
void ddma_descriptor_free_single(ddma_descriptor *&desc);

// --- rings

struct ddma_descriptor_list {
    char name[32];
    std::int32_t num_descriptors;
    ddma_descriptor *list;
    std::uint32_t list_dma;
};

// The list must be empty, and stays so when memory is short.
SCANERR ddma_descriptor_list_alloc(ddma_descriptor_list &list, const char *name,
                                   std::int32_t num_descriptors);
// Links the ring anew, and gives each descriptor these flags.
void ddma_descriptor_list_init(ddma_descriptor_list &list, const char *name, std::uint32_t flags);
void ddma_descriptor_list_free(ddma_descriptor_list &list);
void ddma_descriptor_list_dump(const ddma_descriptor_list &list);
void ddma_desc_chain_dump(const ddma_descriptor *head, std::int32_t num_descriptors);

// --- channels

struct ddma_channel {
    std::uint8_t channel;
    bool is_open;
    char name[32];
    ddma_descriptor *head_desc;  // the oldest that isn't finished
    ddma_descriptor *tail_desc;  // the newest that was loaded
    std::int32_t num_running;
    ddma_descriptor_list desc_list;
    // Held while the ring changes, for engines whose interrupt handler changes it too.
    safetylock lock;
};

void ddma_channel_open(ddma_channel &dch, const char *name, std::uint8_t channel);
SCANERR ddma_channel_alloc_descriptors(ddma_channel &dch, std::int32_t num_descriptors);
void ddma_channel_free_descriptors(ddma_channel &dch);
// Frees the descriptors, too.
void ddma_channel_close(ddma_channel &dch);

// Appends a buffer, which the engine reads or fills. The ring must have room. Takes no lock.
void ddma_channel_load(ddma_channel &dch, std::uint32_t address, std::uint32_t rows,
                       std::uint32_t bytes_per_row);

// Halts on a broken ring; the name and the line tell who asked.
void ddma_channel_sanity(const char *name, int line, const ddma_channel &dch);
void ddma_channel_dump(const ddma_channel &dch);
// The first and last 64 bytes of each row in the oldest buffer.
void ddma_channel_data_dump(const char *name, int line, const ddma_channel &dch,
                            std::uint32_t bytes_per_row);
