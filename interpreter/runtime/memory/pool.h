// pool.h: the inside of the block allocator, for its own sources and tests.
#pragma once

#include <cstddef>
#include <cstdint>

#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/block_map.h"

struct PMpool {
    PMblockMap map;                          // holds no block while the pool is closed
    std::uint8_t *free_list_base = nullptr;  // the map's memory, which lies before the blocks
    std::uint8_t *pool_base = nullptr;       // the first block
    std::size_t waste = 0;                   // of all allocations
    std::size_t guardBytes = 0;              // behind each allocation, when overruns are looked for
};

extern PMpool PMblocks;

// An allocation or a span of free blocks.
struct PMpiece {
    std::uint32_t first = 0;
    std::uint32_t blocks = 0;
    bool used = false;
    PMblockHeader header = {};  // of an allocation

    std::size_t usableBytes() const
    {
        return blocks * BLOCKSIZE - sizeof header - PMblocks.guardBytes - header.waste;
    }
    std::uint8_t *address() const { return PMblocks.pool_base + first * BLOCKSIZE; }
    std::uint8_t *memory() const { return address() + sizeof header; }
};

// Walks the pool in the order of addresses, from an empty piece on; false at its end.
bool PMnextPiece(PMpiece &piece);

// Ends a line with "one block (%d bytes)" or "%d blocks (%d bytes)".
void PMprintPiece(std::uint32_t blocks, std::size_t bytes);
