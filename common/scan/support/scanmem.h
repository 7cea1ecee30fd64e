// scanmem.h: memory for image rows, from the limiter "scan", and the fast memory on the chip.
//
// The limiter gives memory only while the scan task serves a request.
#pragma once

#include <cstdint>

#include "common/base/memory/memory.h"
#include "common/scan/support/scan_errors.h"

// Prepares the memory on the chip. The scan task's first call. Returns SCANERR_NONE.
SCANERR scanmem_init();

// Frees the block with mem_free(), and clears the pointer. A null one is fine.
template <typename T>
void scanmem_free(T *&block)
{
    mem_free(block);
    block = nullptr;
}

// The bytes that the limiter may give out in all, and what is left of them.
std::uint32_t scanmem_get_max();
std::uint32_t scanmem_get_free();
mlimiter_t *scanmem_limiter();

// --- 64 KiB on the chip, for the scan task alone: up to four blocks

// What a block is for. Several of one kind have different instances.
enum scanmem_fast_tag : std::uint8_t { SCANMEM_CISX_ROWS = 1, SCANMEM_SHADING = 2 };

// Null when less is free. The space comes back when no block is left.
void *scanmem_fast_alloc(scanmem_fast_tag tag, std::uint32_t size, std::int32_t instance);
// Halts unless all arguments are those of the allocation.
void scanmem_fast_free(scanmem_fast_tag tag, void *block, std::uint32_t size,
                       std::int32_t instance);
