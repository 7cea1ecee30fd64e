// memory.h: the firmware's memory. Every allocation names a limiter, or none for the system's own,
// and remembers where it was made.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

struct mlimiter_t;

// --- allocation: what most callers need

// Return null when memory is short or the limiter's maximum is reached.
#define mem_malloc(size) mem_malloc_limited(nullptr, size, 8, __FILE__, __LINE__)
#define mem_calloc(count, size) mem_calloc_limited(nullptr, count, size, 8, __FILE__, __LINE__)
#define mem_realloc(pointer, size) mem_realloc_limited(nullptr, pointer, size, __FILE__, __LINE__)
#define mem_malloc_for(limiter, size) mem_malloc_limited(limiter, size, 8, __FILE__, __LINE__)

// A null pointer is fine.
void mem_free(void *pointer);

// --- the whole interface. An align of 8 or less is the heap's own.

void *mem_malloc_limited(mlimiter_t *limiter, std::uint32_t size, int align, const char *file,
                         int line);
void *mem_calloc_limited(mlimiter_t *limiter, std::uint32_t count, std::uint32_t size, int align,
                         const char *file, int line);
// The limiter must be the one that the block was allocated from.
void *mem_realloc_limited(mlimiter_t *limiter, void *pointer, std::uint32_t size, const char *file,
                          int line);
// Memory that devices and the core see alike, for DMA. Also stores the address in `out`, if given.
void *mem_malloc_uncached(void **out, std::uint32_t size, int align, const char *file, int line);

std::uint32_t mem_get_free_size();
std::uint32_t mem_get_total_size();

// --- owners

struct mem_deleter {
    void operator()(void *pointer) const { mem_free(pointer); }
};

// Owns a block of plain data from the memory manager.
template <typename T>
using mem_owner = std::unique_ptr<T, mem_deleter>;
