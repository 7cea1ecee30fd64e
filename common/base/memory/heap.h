// heap.h: heaps over fixed regions of RAM, whose blocks are charged to limiters.
//
// For the memory manager and the limiters: everybody else allocates with memory.h.
#pragma once

#include <cstdint>

struct heap_t;
struct mlimiter_t;

// --- where heaps come from

// Sets the region that new heaps are taken from.
void heap_region_set(void *base, std::uint32_t size);
// Takes `size` bytes of it and returns their address; -1 when so much isn't left, or for a negative
// size.
std::intptr_t heap_region_grow(std::intptr_t size);

// What a heap keeps for itself, at most.
constexpr std::uint32_t heap_reserve = 9216;
// What each byte holds that is handed out for the first time.
constexpr unsigned char heap_never_used_fill = 0xCD;

// Makes a heap for `capacity` bytes of blocks. Returns null when the region is too small. `locked`:
// the heap's own mutex serialises all operations; else its users must.
heap_t *create_mspace(std::uint32_t capacity, bool locked);
// The same in memory of the caller's.
heap_t *create_mspace_with_base(void *base, std::uint32_t size, bool locked);

// --- blocks. Null means that the heap is full (errno is ENOMEM) or the limiter's maximum reached.

void *mspace_malloc(mlimiter_t *limiter, std::uint32_t size);
void *mspace_calloc(mlimiter_t *limiter, std::uint32_t count, std::uint32_t size);
// A null block allocates. On failure the old block stays as it was. Halts when a block has to move
// that isn't the limiter's.
void *mspace_realloc(mlimiter_t *limiter, void *block, std::uint32_t size);
// The alignment is raised to a power of two.
void *mspace_memalign(mlimiter_t *limiter, std::uint32_t alignment, std::uint32_t size);
// The same on the low or the high side of the heap (see heap_layout.h), whatever the limiter's is.
void *mspace_memalign_at(mlimiter_t *limiter, std::uint32_t alignment, std::uint32_t size,
                         bool on_high_side);
// The block must belong to the limiter.
void mspace_free(mlimiter_t *limiter, void *block);
// Frees any block of any heap. A null pointer is fine.
void heap_free(void *block);

// --- statistics, in bytes. The footprint is all that the heap has, whether free or not.

std::uint32_t mspace_footprint(const heap_t *heap);
std::uint32_t heap_free_bytes(const heap_t *heap);
// The size of the largest free chunk.
std::uint32_t heap_largest_chunk(heap_t *heap);

// The heap's recursive lock. Taking it returns whether that succeeded.
bool heap_lock(heap_t *heap);
void heap_unlock(heap_t *heap);

// --- reports to the console, for the memory commands

struct heap_mallinfo {
    std::uint32_t arena;     // bytes that the heap has
    std::uint32_t ordblks;   // free chunks
    std::uint32_t usmblks;   // the most bytes it ever had
    std::uint32_t uordblks;  // bytes in use
    std::uint32_t fordblks;  // bytes free
    std::uint32_t keepcost;  // bytes free in the gap between the two sides
};
heap_mallinfo mspace_mallinfo(heap_t *heap);

// Lists each free chunk, and then the sums.
void heap_stats(heap_t *heap);
// Count the free chunks in the limiter's heap by size: those below 256 bytes, and the others.
// `list_chunks`: each of the others is listed, too.
void heap_print_smallbins(mlimiter_t *limiter);
void heap_print_treebins(mlimiter_t *limiter, bool list_chunks);
// Where the heap and the gap between its sides lie. `name` is the heading.
void heap_mstate_info(const char *name, mlimiter_t *limiter);
// Prints mspace_mallinfo().
void heap_mallinfo_print(mlimiter_t *limiter);
