// heap_layout.h: how a heap lies in memory, for the sources of this directory alone.
//
//   heap_t | chunk | chunk | ...    gap    ... | chunk | chunk | fence
//            the low side                        the high side
//
// The high side has what stays for long: the pages of print jobs, which may wait there for hours
// (the blocks of the limiter "print", except the brief ones), and scanned pages that wait for their
// client. Everything else lies on the low side. Both grow into the gap. So what stays is packed
// densely, and leaves no holes among what comes and goes.
//
// A chunk's last word is the first one of the chunk that follows: its owner while it is in use, and
// while it is free the address where it starts.
//
// Under the address sanitizer all but the bytes that callers asked for is poisoned: free chunks,
// and between blocks the heap's own words. So these sources are built without it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/base/debug/assert.h"
#include "common/base/memory/heap.h"
#include "common/base/memory/mlimiter.h"
#include "kits/kernel/kernel.h"

// Halts with the text that the heap's reports are known by.
#define HEAP_ASSERT(condition) DBG_ASSERT_TEXT("0", condition)

constexpr std::size_t heap_granule = 16;  // sizes and addresses are multiples of it

struct heap_chunk {
    union {
        mlimiter_t *owner_before;
        heap_chunk *free_before;
    };
    std::size_t size_and_flags;
    // Only while free: its place in the list of its class.
    heap_chunk *next_free;
    heap_chunk *previous_free;

    static constexpr std::size_t in_use_flag = 1;
    static constexpr std::size_t before_in_use_flag = 2;
    static constexpr std::size_t flags = heap_granule - 1;

    std::size_t size() const { return size_and_flags & ~flags; }
    bool in_use() const { return size_and_flags & in_use_flag; }
    bool before_in_use() const { return size_and_flags & before_in_use_flag; }
    heap_chunk *at(std::size_t offset)
    {
        return reinterpret_cast<heap_chunk *>(reinterpret_cast<std::byte *>(this) + offset);
    }
    heap_chunk *next() { return at(size()); }
    mlimiter_t *&owner() { return next()->owner_before; }

    // The block that is handed to the caller.
    std::byte *memory() { return reinterpret_cast<std::byte *>(&next_free); }
    std::size_t usable() const { return size() - offsetof(heap_chunk, next_free); }
    static heap_chunk *of(void *memory)
    {
        return reinterpret_cast<heap_chunk *>(static_cast<std::byte *>(memory) -
                                              offsetof(heap_chunk, next_free));
    }
};

// Free chunks are kept by size, in 16 classes for each power of two. Level 0 has a class for each
// size below 256.
constexpr unsigned heap_classes = 16;
constexpr unsigned heap_levels = 26;  // the last one begins with chunks of 4 GiB
constexpr std::size_t heap_small_limit = heap_classes * heap_granule;

// The free chunks of a side, but not the gap.
struct heap_free_chunks {
    std::uint32_t level_map = 0;  // bit n: level n has free chunks
    std::uint32_t class_maps[heap_levels] = {};
    heap_chunk *lists[heap_levels][heap_classes] = {};
};

struct heap_t {
    static constexpr std::uint32_t good_magic = 0x48454150;  // "HEAP"

    std::uint32_t magic = good_magic;
    bool uses_mutex = false;  // else its users serialise all operations
    tx_mutex mutex;
    std::uint32_t footprint = 0;  // all bytes, this record's too
    std::uint32_t free_bytes = 0;
    heap_chunk *first = nullptr;
    heap_chunk *high = nullptr;   // where the high side begins: in use, or the fence
    heap_chunk *fence = nullptr;  // never free, so that nothing merges with it
    // Between these two, nothing was ever handed out.
    std::byte *never_used = nullptr;
    std::byte *never_used_end = nullptr;
    heap_t *next_heap = nullptr;

    heap_free_chunks low_chunks, high_chunks;

    // The free chunk between the sides, or null when they meet.
    heap_chunk *gap() const { return high->before_in_use() ? nullptr : high->free_before; }
    heap_free_chunks &chunks_beside(const heap_chunk &chunk)
    {
        return &chunk < high ? low_chunks : high_chunks;
    }
};

// Holds a heap's lock.
class heap_guard {
public:
    explicit heap_guard(heap_t &heap) : heap_{heap}, held_{heap_lock(&heap)} {}
    ~heap_guard()
    {
        if (held_)
            heap_unlock(&heap_);
    }
    heap_guard(const heap_guard &) = delete;
    heap_guard &operator=(const heap_guard &) = delete;

    bool held() const { return held_; }

private:
    heap_t &heap_;
    bool held_;
};

// The limiter's heap. Halts when it has none.
heap_t &heap_of(const mlimiter_t *limiter);
// The chunk of an allocated block. Halts on a damaged heap or a stray pointer.
heap_chunk &heap_checked_chunk(heap_t &heap, void *block);
// Checks every chunk and every list, and halts when one is damaged.
void heap_check(heap_t &heap);

template <typename Visitor>
void heap_for_each_chunk(heap_t &heap, Visitor visit)
{
    for (heap_chunk *chunk = heap.first; chunk != heap.fence; chunk = chunk->next())
        visit(*chunk);
}

// An address as the printer's messages show it.
inline std::uint32_t as_number(const void *pointer)
{
    return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pointer));
}

// --- the address sanitizer, when the program is built with it

extern "C" {
[[gnu::weak]] void __asan_poison_memory_region(const volatile void *start, std::size_t size);
[[gnu::weak]] void __asan_unpoison_memory_region(const volatile void *start, std::size_t size);
}

inline void heap_poison(const void *start, std::size_t size)
{
    if (__asan_poison_memory_region)
        __asan_poison_memory_region(start, size);
}

inline void heap_unpoison(const void *start, std::size_t size)
{
    if (__asan_unpoison_memory_region)
        __asan_unpoison_memory_region(start, size);
}

// Unpoisons the first `size` bytes of a block, and poisons the rest.
inline void heap_unpoison_block(heap_chunk &chunk, std::size_t size)
{
    heap_unpoison(chunk.memory(), size);
    heap_poison(chunk.memory() + size, chunk.usable() - size);
}
