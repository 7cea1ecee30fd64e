// heap.cpp: constant-time allocation. On each side, a bit map names the size classes that hold free
// chunks, so one that fits is found without a search; freed chunks merge with their free neighbours
// at once.
#include "common/base/memory/heap.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
#include <new>

#include "common/base/memory/heap_layout.h"

namespace {

constexpr std::size_t smallest_chunk = sizeof(heap_chunk);
constexpr std::size_t chunk_overhead = offsetof(heap_chunk, next_free);

// The heap's record and its fence, plus the worst case of alignment.
constexpr std::uint32_t heap_overhead = sizeof(heap_t) + chunk_overhead + 2 * heap_granule;
static_assert(heap_overhead <= heap_reserve);

struct {
    std::byte *next = nullptr;
    std::byte *end = nullptr;
} region;

heap_t *heaps = nullptr;

constexpr std::size_t round_up(std::size_t size, std::size_t multiple)
{
    return (size + multiple - 1) & ~(multiple - 1);
}

// The chunk size needed for a block of `size` bytes.
constexpr std::size_t chunk_size_for(std::uint32_t size)
{
    return std::max(round_up(size + chunk_overhead, heap_granule), smallest_chunk);
}

// --- free chunks, by size

struct size_class {
    unsigned level;
    unsigned index;
};

size_class class_of(std::size_t size)
{
    if (size < heap_small_limit)
        return {0, static_cast<unsigned>(size / heap_granule)};
    constexpr unsigned class_bits = std::countr_zero(heap_classes);
    constexpr unsigned small_bits = std::countr_zero(heap_small_limit);
    unsigned bits = std::bit_width(size) - 1;
    return {bits - small_bits + 1,
            static_cast<unsigned>(size >> (bits - class_bits)) % heap_classes};
}

// The gap is in no list. It is used when no listed chunk fits.
bool is_gap(const heap_t &heap, heap_chunk &chunk)
{
    return chunk.next() == heap.high;
}

void add_free(heap_t &heap, heap_chunk &chunk)
{
    heap.free_bytes += chunk.size();
    chunk.next_free = chunk.previous_free = nullptr;
    if (is_gap(heap, chunk))
        return;
    heap_free_chunks &chunks = heap.chunks_beside(chunk);
    auto [level, index] = class_of(chunk.size());
    heap_chunk *&first = chunks.lists[level][index];
    chunk.next_free = first;
    if (first)
        first->previous_free = &chunk;
    first = &chunk;
    chunks.class_maps[level] |= 1u << index;
    chunks.level_map |= 1u << level;
}

void remove_free(heap_t &heap, heap_chunk &chunk)
{
    heap.free_bytes -= chunk.size();
    if (is_gap(heap, chunk))
        return;
    heap_free_chunks &chunks = heap.chunks_beside(chunk);
    auto [level, index] = class_of(chunk.size());
    heap_chunk *&first = chunks.lists[level][index];
    if (chunk.previous_free)
        chunk.previous_free->next_free = chunk.next_free;
    else
        first = chunk.next_free;
    if (chunk.next_free)
        chunk.next_free->previous_free = chunk.previous_free;
    if (!first)
        chunks.class_maps[level] &= ~(1u << index);
    if (chunks.class_maps[level] == 0)
        chunks.level_map &= ~(1u << level);
}

// The first free chunk of a class whose every chunk is large enough, or null.
heap_chunk *find_listed(const heap_free_chunks &chunks, std::size_t size)
{
    // Every chunk of the next class is large enough. So is every chunk of the request's own class,
    // if the request is the class's smallest size.
    std::size_t width = std::max(std::bit_floor(size) / heap_classes, heap_granule);
    auto [level, index] = class_of(size + width - heap_granule);
    std::uint32_t indexes = chunks.class_maps[level] & (~0u << index);
    if (indexes == 0) {
        std::uint32_t levels = chunks.level_map & (~0u << (level + 1));
        if (levels == 0)
            return nullptr;
        level = std::countr_zero(levels);
        indexes = chunks.class_maps[level];
    }
    return chunks.lists[level][std::countr_zero(indexes)];
}

// One of the request's own class that happens to be large enough, or null.
heap_chunk *find_in_own_class(const heap_free_chunks &chunks, std::size_t size)
{
    size_class own = class_of(size);
    heap_chunk *chunk = chunks.lists[own.level][own.index];
    while (chunk && chunk->size() < size)
        chunk = chunk->next_free;
    return chunk;
}

std::size_t largest_listed(const heap_free_chunks &chunks)
{
    if (chunks.level_map == 0)
        return 0;
    unsigned level = std::bit_width(chunks.level_map) - 1;
    unsigned index = std::bit_width(chunks.class_maps[level]) - 1;
    std::size_t largest = 0;
    for (heap_chunk *chunk = chunks.lists[level][index]; chunk; chunk = chunk->next_free)
        largest = std::max(largest, chunk->size());
    return largest;
}

heap_chunk *find(heap_t &heap, std::size_t size, bool on_high_side)
{
    if (size > heap.free_bytes)
        return nullptr;
    const heap_free_chunks &own = on_high_side ? heap.high_chunks : heap.low_chunks;
    const heap_free_chunks &other = on_high_side ? heap.low_chunks : heap.high_chunks;
    if (heap_chunk *listed = find_listed(own, size))
        return listed;
    if (heap.gap() && heap.gap()->size() >= size)
        return heap.gap();
    // Memory is nearly used up.
    if (heap_chunk *chunk = find_in_own_class(own, size))
        return chunk;
    if (heap_chunk *listed = find_listed(other, size))
        return listed;
    return find_in_own_class(other, size);
}

// --- cutting and joining

// Puts a chunk, whose size is set, among the free ones, joined with its free neighbours.
void release(heap_t &heap, heap_chunk &released)
{
    heap_chunk *chunk = &released;
    std::size_t size = chunk->size();
    if (!chunk->next()->in_use()) {
        size += chunk->next()->size();
        remove_free(heap, *chunk->next());
    }
    if (!chunk->before_in_use()) {
        chunk = chunk->free_before;
        size += chunk->size();
        remove_free(heap, *chunk);
    }
    chunk->size_and_flags = size | heap_chunk::before_in_use_flag;
    // What was the first block of the high side belongs to the gap now.
    if (chunk <= heap.high && heap.high < chunk->next())
        heap.high = chunk->next();
    chunk->next()->free_before = chunk;
    chunk->next()->size_and_flags &= ~heap_chunk::before_in_use_flag;
    add_free(heap, *chunk);
}

void take(heap_t &heap, heap_chunk &chunk)
{
    remove_free(heap, chunk);
    chunk.size_and_flags |= heap_chunk::in_use_flag;
    chunk.next()->size_and_flags |= heap_chunk::before_in_use_flag;
}

// Cuts a chunk in use in two, and returns the second.
heap_chunk &cut(heap_chunk &chunk, std::size_t size)
{
    heap_chunk &rest = *chunk.at(size);
    rest.size_and_flags =
        (chunk.size() - size) | heap_chunk::in_use_flag | heap_chunk::before_in_use_flag;
    chunk.size_and_flags -= rest.size();
    return rest;
}

// Gives back what a chunk has beyond `size`, when that makes a chunk of its own.
void trim(heap_t &heap, heap_chunk &chunk, std::size_t size)
{
    if (chunk.size() - size >= smallest_chunk)
        release(heap, cut(chunk, size));
}

// How far into a free chunk the block goes: to its end on the high side, else to its beginning.
// What stays free in front of it is a chunk of its own, or nothing.
std::size_t offset_of_block(heap_chunk &chunk, std::size_t size, std::size_t alignment,
                            bool on_high_side)
{
    auto start = reinterpret_cast<std::uintptr_t>(chunk.memory());
    if (on_high_side) {
        std::size_t offset = ((start + chunk.size() - size) & ~(alignment - 1)) - start;
        return offset < smallest_chunk ? 0 : offset;
    }
    bool is_aligned = (start & (alignment - 1)) == 0;
    return is_aligned ? 0 : round_up(start + smallest_chunk, alignment) - start;
}

// Cuts a chunk of this size out of a free one that has room for it at any alignment.
heap_chunk &cut_out(heap_t &heap, heap_chunk &chunk, std::size_t size, std::size_t alignment,
                    bool on_high_side)
{
    std::size_t offset = offset_of_block(chunk, size, alignment, on_high_side);
    take(heap, chunk);
    if (on_high_side && is_gap(heap, chunk))
        heap.high = chunk.at(offset);
    heap_chunk &block = offset == 0 ? chunk : cut(chunk, offset);
    if (offset != 0)
        release(heap, chunk);
    trim(heap, block, size);
    return block;
}

// --- ownership

void charge(mlimiter_t &limiter, std::size_t size)
{
    limiter.current += size;
    limiter.highwater = std::max(limiter.highwater, limiter.current);
}

void uncharge(mlimiter_t &limiter, std::size_t size)
{
    DBG_ASSERT_TEXT("lim->current >= psize", limiter.current >= size);
    limiter.current -= size;
}

bool over_limit(const mlimiter_t &limiter, std::size_t more)
{
    return limiter.current + more > limiter.max;
}

// Fills memory that is handed out for the first time, so that a missing initialisation shows.
// Filling it lazily saves the start-up from touching all of RAM. But for headers and alignment,
// such memory lies at one end of what was never used, which shrinks from there.
void fill_never_used(heap_t &heap, std::byte *start, std::byte *end)
{
    start = std::max(start, heap.never_used);
    end = std::min(end, heap.never_used_end);
    if (start >= end)
        return;
    std::memset(start, heap_never_used_fill, end - start);
    if (start - heap.never_used < heap.never_used_end - end)
        heap.never_used = end;
    else
        heap.never_used_end = start;
}

// Charges an allocated chunk to its limiter, and returns its block.
void *hand_out(heap_t &heap, heap_chunk &chunk, mlimiter_t &limiter, std::uint32_t size)
{
    charge(limiter, chunk.size());
    chunk.owner() = &limiter;
    heap_unpoison(chunk.memory(), chunk.usable());
    fill_never_used(heap, chunk.memory(), chunk.memory() + chunk.usable());
    heap_unpoison_block(chunk, size);
    return chunk.memory();
}

void *allocate(mlimiter_t *lim, std::uint32_t size, std::size_t alignment, bool on_high_side)
{
    DBG_ASSERT(lim);
    heap_t &heap = heap_of(lim);
    heap_guard guard{heap};
    std::size_t needed = chunk_size_for(size);
    if (!guard.held() || over_limit(*lim, needed))
        return nullptr;
    std::size_t room = alignment > heap_granule ? needed + alignment + smallest_chunk : needed;
    heap_chunk *chunk = find(heap, room, on_high_side);
    if (!chunk) {
        errno = ENOMEM;
        return nullptr;
    }
    return hand_out(heap, cut_out(heap, *chunk, needed, alignment, on_high_side), *lim, size);
}

void free_chunk(heap_t &heap, heap_chunk &chunk)
{
    uncharge(*chunk.owner(), chunk.size());
    heap_poison(chunk.memory(), chunk.usable());
    release(heap, chunk);
}

// Resizes a block where it stands. Returns false when there is no room for that.
bool resize_in_place(heap_t &heap, heap_chunk &chunk, std::size_t needed)
{
    mlimiter_t *owner = chunk.owner();
    std::size_t old_size = chunk.size();
    if (needed > old_size) {
        heap_chunk *next = chunk.next();
        if (next->in_use() || old_size + next->size() < needed)
            return false;
        take(heap, *next);
        chunk.size_and_flags += next->size();
    }
    trim(heap, chunk, needed);
    uncharge(*owner, old_size);
    charge(*owner, chunk.size());
    chunk.owner() = owner;
    if (chunk.size() > old_size) {
        std::byte *end = chunk.memory() + chunk.usable();
        heap_unpoison(chunk.memory(), chunk.usable());
        fill_never_used(heap, end - (chunk.size() - old_size), end);
    }
    return true;
}

// The heap that contains the address, or null.
heap_t *heap_around(const void *block)
{
    for (heap_t *heap = heaps; heap; heap = heap->next_heap) {
        if (block > heap->first && block < heap->fence)
            return heap;
    }
    return nullptr;
}

}  // namespace

// --- heaps

void heap_region_set(void *base, std::uint32_t size)
{
    region.next = static_cast<std::byte *>(base);
    region.end = region.next + size;
}

std::intptr_t heap_region_grow(std::intptr_t size)
{
    if (size < 0 || size > region.end - region.next)
        return -1;
    auto taken = reinterpret_cast<std::intptr_t>(region.next);
    region.next += size;
    return taken;
}

heap_t *create_mspace(std::uint32_t capacity, bool locked)
{
    std::intptr_t size = std::intptr_t{capacity} + heap_overhead;
    std::intptr_t base = heap_region_grow(size);
    if (base == -1)
        return nullptr;
    return create_mspace_with_base(reinterpret_cast<void *>(base), size, locked);
}

heap_t *create_mspace_with_base(void *base, std::uint32_t size, bool locked)
{
    if (size < heap_overhead + smallest_chunk)
        return nullptr;
    auto start = round_up(reinterpret_cast<std::uintptr_t>(base), heap_granule);
    auto end = (reinterpret_cast<std::uintptr_t>(base) + size) & ~(heap_granule - 1);
    auto *heap = new (reinterpret_cast<void *>(start)) heap_t;
    heap->uses_mutex = locked;
    tx_mutex_create(heap->mutex, "mspace mutex", false);
    heap->footprint = size;
    heap->first = reinterpret_cast<heap_chunk *>(start + round_up(sizeof(heap_t), heap_granule));
    heap->fence = reinterpret_cast<heap_chunk *>(end - chunk_overhead);
    heap->high = heap->fence;
    heap->never_used = heap->first->memory();
    heap->never_used_end = reinterpret_cast<std::byte *>(heap->fence);
    heap->next_heap = heaps;
    heaps = heap;

    // At first all of it is one free chunk.
    std::size_t all =
        reinterpret_cast<std::byte *>(heap->fence) - reinterpret_cast<std::byte *>(heap->first);
    heap->fence->size_and_flags = heap_chunk::in_use_flag;
    heap->first->size_and_flags = all | heap_chunk::in_use_flag | heap_chunk::before_in_use_flag;
    release(*heap, *heap->first);
    heap_poison(heap->first, all + chunk_overhead);
    return heap;
}

bool heap_lock(heap_t *heap)
{
    return !heap->uses_mutex || tx_mutex_get(heap->mutex, TX_WAIT_FOREVER) == TX_SUCCESS;
}

void heap_unlock(heap_t *heap)
{
    if (heap->uses_mutex)
        tx_mutex_put(heap->mutex);
}

std::uint32_t mspace_footprint(const heap_t *heap)
{
    return heap->footprint;
}

std::uint32_t heap_free_bytes(const heap_t *heap)
{
    return heap->free_bytes;
}

std::uint32_t heap_largest_chunk(heap_t *heap)
{
    heap_guard guard{*heap};
    return std::max({heap->gap() ? heap->gap()->size() : 0, largest_listed(heap->low_chunks),
                     largest_listed(heap->high_chunks)});
}

// --- blocks

void *mspace_malloc(mlimiter_t *limiter, std::uint32_t size)
{
    return allocate(limiter, size, heap_granule, limiter->on_high_side);
}

void *mspace_calloc(mlimiter_t *limiter, std::uint32_t count, std::uint32_t size)
{
    std::uint64_t total = std::uint64_t{count} * size;
    if (total > UINT32_MAX) {
        errno = ENOMEM;
        return nullptr;
    }
    void *block = mspace_malloc(limiter, total);
    if (block)
        std::memset(block, 0, total);
    return block;
}

void *mspace_memalign(mlimiter_t *limiter, std::uint32_t alignment, std::uint32_t size)
{
    return mspace_memalign_at(limiter, alignment, size, limiter->on_high_side);
}

void *mspace_memalign_at(mlimiter_t *limiter, std::uint32_t alignment, std::uint32_t size,
                         bool on_high_side)
{
    return allocate(limiter, size, std::bit_ceil(std::max<std::size_t>(alignment, heap_granule)),
                    on_high_side);
}

void *mspace_realloc(mlimiter_t *limiter, void *block, std::uint32_t size)
{
    if (!block)
        return mspace_malloc(limiter, size);
    heap_t *heap = heap_around(block);
    HEAP_ASSERT(heap);
    std::size_t old_usable;
    {
        heap_guard guard{*heap};
        if (!guard.held())
            return nullptr;
        heap_chunk &chunk = heap_checked_chunk(*heap, block);
        std::size_t needed = chunk_size_for(size);
        if (needed > chunk.size() && over_limit(*chunk.owner(), needed - chunk.size()))
            return nullptr;
        heap_poison(block, chunk.usable());
        if (resize_in_place(*heap, chunk, needed)) {
            heap_unpoison_block(chunk, size);
            return block;
        }
        old_usable = chunk.usable();
        heap_unpoison(block, old_usable);
    }
    void *moved = mspace_malloc(limiter, size);
    if (moved) {
        std::memcpy(moved, block, old_usable);
        mspace_free(limiter, block);
    }
    return moved;
}

void mspace_free(mlimiter_t *lim, void *block)
{
    heap_t &heap = heap_of(lim);
    heap_guard guard{heap};
    HEAP_ASSERT(guard.held());
    heap_chunk &chunk = heap_checked_chunk(heap, block);
    mlimiter_t *mlim = chunk.owner();
    DBG_ASSERT(mlim == lim);
    free_chunk(heap, chunk);
}

void heap_free(void *block)
{
    if (!block)
        return;
    heap_t *heap = heap_around(block);
    HEAP_ASSERT(heap);
    heap_guard guard{*heap};
    HEAP_ASSERT(guard.held());
    free_chunk(*heap, heap_checked_chunk(*heap, block));
}
