// block_allocator.h: all memory of the interpreter, in blocks of 64 bytes of one pool.
//
// A request gets the lowest run of free blocks that holds it. Whoever must not fail at once when
// the pool is full allocates through the memory space (memory_space.h), which makes room first.
// The functions below note who calls them; a wrapper passes its own caller's file and line on.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>

constexpr std::size_t BLOCKSIZE = 64;

// Precedes every allocation.
struct PMblockHeader {
    std::uint32_t blocks : 24;
    std::uint32_t waste : 8;  // unused bytes at the end of the last block
    std::uint32_t line;       // who allocated it
    const char *file;
};

// What bitfieldChkstats() reports.
struct bitfieldStats {
    std::uint32_t poolSize;  // bytes, as the next three
    std::uint32_t used;
    std::uint32_t free;
    std::uint32_t largestFree;
    std::uint32_t usedSegments;  // allocations
    std::uint32_t freeSpans;
    std::uint32_t waste;  // bytes
};

// Takes over the pool. Returns 0, or another value when it holds no block. The options in the
// memory module's trace mask (trace.h) are read here, once.
int bitfieldProlog(void *base, std::size_t size);

// Lists what is still allocated, when asked to; every later request fails.
void bitfieldEpilog();

// Memory aligned to 16 bytes, or null when the pool has no room or `size` is 0.
void *bitfieldMalloc(std::size_t size, const char *file = __builtin_FILE(),
                     int line = __builtin_LINE());

// May move the allocation, even when it shrinks. Null leaves it as it was, except that a size of 0
// frees it. A null `memory` allocates.
void *bitfieldRealloc(void *memory, std::size_t size, const char *file = __builtin_FILE(),
                      int line = __builtin_LINE());

// A null `memory` is reported and ignored.
void bitfieldFree(void *memory, const char *file = __builtin_FILE(), int line = __builtin_LINE());

// A record of zeros, or null.
template <class T>
T *bitfieldNew(const char *file = __builtin_FILE(), int line = __builtin_LINE())
{
    static_assert(std::is_trivially_destructible_v<T>);
    void *memory = bitfieldMalloc(sizeof(T), file, line);
    return memory ? new (memory) T{} : nullptr;
}

std::size_t bitfieldBlockSize(const void *memory);  // the size last asked for
std::size_t bitfieldPoolSize();
std::size_t bitfieldBytesInUse();            // in whole blocks
std::size_t bitfieldLargestFree();           // the largest request that would succeed now
std::uint32_t lpcnt();                       // blocks in use, counted anew
int bitfieldChkstats(bitfieldStats *stats);  // 0, or 1 without a pool

// "alloc(%d) from %s:%d" of the latest failure, "unknown" before the first.
const char *PMlastFailure();

// For tests: `after` more requests for memory are served, then `count` fail, or all.
void bitfieldFailRequests(std::uint32_t after, std::uint32_t count = UINT32_MAX);

// Serves all requests again. Returns whether any was made to fail.
bool bitfieldStopFailing();

// Records another owner for an allocation.
void bitfieldReown(void *memory, const char *file, int line);
