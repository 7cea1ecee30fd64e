// notaheap.h: gives out up to four blocks of a region, one behind the other. The space comes back
// once no block is in use. For one thread.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

constexpr int NUM_SCANMEM_BLOCKS = 4;

struct notaheap {
    struct block {
        std::uint8_t tag;  // 0: free
        std::int32_t instance;
        std::uint8_t *ptr;
        std::int32_t size_bytes;
    };

    block blocks[NUM_SCANMEM_BLOCKS];
    std::int32_t num_allocated;
    std::uint8_t *next_free;
    std::int32_t free_size_bytes;
    std::uint8_t *base;
    std::int32_t size_bytes;
};

void notaheap_init(notaheap &region, void *base, std::int32_t size);
// Null when less is free. The tag isn't 0. Halts when four blocks are in use, or one with this tag
// and instance.
void *notaheap_alloc(notaheap &region, std::uint8_t tag, std::int32_t bytes, std::int32_t instance);
// Tag, address, length and instance must be those of the allocation.
void notaheap_free(notaheap &region, std::uint8_t tag, const void *ptr, std::int32_t datalen,
                   std::int32_t instance);
