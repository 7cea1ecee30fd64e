// Until common/memmgr exists.
#include <cstring>
#include <utility>

#include "common/memmgr/memory.h"

alignas(32) static char heap[8 << 20];
static char *next = heap;

mlimiter_t *mem_init_uncached_heap(void *, std::uint32_t)
{
    return nullptr;
}

mlimiter_t *mem_init_sys_heap(void *, std::uint32_t)
{
    return nullptr;
}

// Rounds up to a multiple of 32, so 33 bytes take 64, and blocks stay aligned because the heap
// itself is. Size 0 does not advance the pointer, so the next block has the same address.
void *mem_malloc_limited(mlimiter_t *, std::uint32_t size, int, const char *, int)
{
    size = (size + 31) & ~31u;
    return std::exchange(next, next + size);
}

void *mem_calloc_limited(mlimiter_t *, std::uint32_t count, std::uint32_t size, int, const char *,
                         int)
{
    return std::memset(mem_malloc(count * size), 0, count * size);
}

// Blocks are never reused; they last until the process ends.
void mem_free(void *) {}

void *operator new[](std::size_t size, mlimiter_t *, std::source_location) noexcept
{
    return mem_malloc(size);
}
