// scanmem.h: memory for image rows, from the limiter "scan", and the fast memory on the chip.
//
// The limiter gives memory only while the scan task serves a request.
#pragma once

#include <cstdint>

#include "common/base/memory/memory.h"
#include "common/scan/support/scan_errors.h"

// The first thing that the scan task does.
SCANERR scanmem_init();

// Clears the pointer. A null one is fine.
template <typename T>
void scanmem_free(T *&block)
{
    mem_free(block);
    block = nullptr;
}

// What the limiter may use in all, and what is left of that.
std::uint32_t scanmem_get_max();
std::uint32_t scanmem_get_free();
mlimiter_t *scanmem_limiter();

// --- 64 KiB on the chip, for the scan task alone: up to four blocks, told apart by tag and
// instance. Null when less is free.

enum scanmem_fast_tag : std::uint8_t { SCANMEM_CISX_ROWS = 1, SCANMEM_SHADING = 2 };

void *scanmem_fast_alloc(scanmem_fast_tag tag, std::uint32_t size, std::int32_t instance);
void scanmem_fast_free(scanmem_fast_tag tag, void *block, std::uint32_t size,
                       std::int32_t instance);
