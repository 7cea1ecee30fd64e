// origin.h: the trailer of each block, which records where and when it was allocated.
#pragma once

#include "common/base/memory/heap_layout.h"

struct mem_block_trailer_t {
    const char *file;
    std::uint16_t line;
    std::uint16_t time;  // seconds since the start, which wrap after 18 hours
};

inline mem_block_trailer_t &mem_trailer(heap_chunk &chunk)
{
    std::byte *end = chunk.memory() + chunk.usable();
    return *reinterpret_cast<mem_block_trailer_t *>(end - sizeof(mem_block_trailer_t));
}
