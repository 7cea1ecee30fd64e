// memory.h: the firmware's memory. Every allocation names a limiter, or none for the system's own,
// and remembers where it was made.
//
// Any thread may allocate and free; interrupt handlers may not.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>

#include "kits/board/cpu.h"

struct mlimiter_t;

// --- allocation: what most callers need

// What every block is at least aligned to, in bytes.
constexpr int mem_natural_align = 8;

// Return null when memory is short or the limiter's maximum is reached. A limiter may have a
// strategy (mlimiter.h), which is asked first and may wait; the system's has none.
#define mem_malloc(size) mem_malloc_limited(nullptr, size, mem_natural_align, __FILE__, __LINE__)
#define mem_calloc(count, size)                                                                    \
    mem_calloc_limited(nullptr, count, size, mem_natural_align, __FILE__, __LINE__)
#define mem_realloc(pointer, size) mem_realloc_limited(nullptr, pointer, size, __FILE__, __LINE__)
#define mem_malloc_for(limiter, size)                                                              \
    mem_malloc_limited(limiter, size, mem_natural_align, __FILE__, __LINE__)
// Aligned to a cache line, for DMA.
#define mem_malloc_for_dma(limiter, size)                                                          \
    mem_malloc_limited(limiter, size, cpu_cache_line_size, __FILE__, __LINE__)

// A null pointer is fine.
void mem_free(void *pointer);

// --- the whole interface. `align` is in bytes and below 65536; less than mem_natural_align means
// the same as that.

void *mem_malloc_limited(mlimiter_t *limiter, std::uint32_t size, int align, const char *file,
                         int line);
void *mem_calloc_limited(mlimiter_t *limiter, std::uint32_t count, std::uint32_t size, int align,
                         const char *file, int line);
// The limiter must be the one that the block was allocated from. A null pointer allocates, and a
// size of 0 frees and returns null. On failure the block stays as it was. One that has to move
// keeps no larger alignment than mem_natural_align.
void *mem_realloc_limited(mlimiter_t *limiter, void *pointer, std::uint32_t size, const char *file,
                          int line);
// Uncached memory, for DMA. Also stores the address in `out`, if given.
void *mem_malloc_uncached(void **out, std::uint32_t size, int align, const char *file, int line);

// The system's own limiter.
constexpr mlimiter_t *mem_system = nullptr;

// --- objects: `new (limiter) thing`, which yields null when memory is short. They end with
// mem_delete(), never with `delete`, which belongs to the host's memory. Arrays hold plain data
// only.

void *operator new(std::size_t size, mlimiter_t *limiter, const char *file = __builtin_FILE(),
                   int line = __builtin_LINE()) noexcept;
void *operator new[](std::size_t size, mlimiter_t *limiter, const char *file = __builtin_FILE(),
                     int line = __builtin_LINE()) noexcept;
// Called when a constructor throws.
void operator delete(void *pointer, mlimiter_t *limiter, const char *file, int line) noexcept;
void operator delete[](void *pointer, mlimiter_t *limiter, const char *file, int line) noexcept;

template <typename T>
void mem_delete(T *pointer)
{
    if constexpr (!std::is_void_v<T>) {
        if (pointer)
            std::destroy_at(pointer);
    }
    mem_free(pointer);
}

struct mem_deleter {
    template <typename T>
    void operator()(T *pointer) const
    {
        mem_delete(pointer);
    }
};

// Owns one object, or a block of plain data, from the memory manager.
template <typename T>
using mem_owner = std::unique_ptr<T, mem_deleter>;

// --- statistics, in bytes. A null limiter is the system's.

// What is free in the system heap.
std::uint32_t mem_get_free_size();
// The size of the RAM.
std::uint32_t mem_get_total_size();
// What is free in the limiter's heap, for all that share it.
std::uint32_t mem_get_heap_free_size(mlimiter_t *limiter);
// The size of the limiter's heap.
std::uint32_t mem_get_heap_max_footprint(mlimiter_t *limiter);
// What the limiter's maximum still allows, whether the heap has it or not.
std::uint32_t mem_get_limiter_headroom(mlimiter_t *limiter);

// Lists the limiter's blocks, and the free chunks of its heap, in the memory log
// (common/base/debug/memlog.h). With the system's limiter, or none, it lists the blocks of all. The
// verbosity has no effect.
void mem_dump(mlimiter_t *limiter);
void mem_dump_with_verbosity(mlimiter_t *limiter, std::uint32_t verbosity);

// --- start-up, in this order: the heaps before the first thread runs, then the commands

// Return the limiter "uncached" and "syslimiter".
mlimiter_t *mem_init_uncached_heap(void *base, std::uint32_t size);
mlimiter_t *mem_init_sys_heap(void *base, std::uint32_t size);
void mem_api_init();

// Gives a limiter a heap of its own, in the region of heap_region_set() (heap.h). The system heap
// leaves nearly nothing of its region, so set another one before. Halts when it is too small.
mlimiter_t *mem_create_limiter_heap(std::uint32_t size, const char *limiter_name);
