// heap_check.cpp: finds blocks that don't belong to a heap, and chunks that were overwritten.
#include "common/base/memory/heap_layout.h"
#include "kits/board/bus.h"

namespace {

// Whether the word that ends a chunk still names a limiter of this heap.
bool is_owner(const heap_t &heap, const mlimiter_t *limiter)
{
    auto address = reinterpret_cast<std::uintptr_t>(limiter);
    return address <= UINT32_MAX && address % alignof(mlimiter_t) == 0 &&
           board_is_memory(static_cast<std::uint32_t>(address), sizeof(mlimiter_t)) &&
           limiter->ms == &heap;
}

bool is_chunk(const heap_t &heap, const heap_chunk *chunk)
{
    return chunk >= heap.first && chunk < heap.fence &&
           reinterpret_cast<std::uintptr_t>(chunk) % heap_granule == 0 &&
           chunk->size() >= sizeof(heap_chunk) &&
           chunk->size() <= reinterpret_cast<std::uintptr_t>(heap.fence) -
                                reinterpret_cast<std::uintptr_t>(chunk);
}

}  // namespace

heap_t &heap_of(const mlimiter_t *limiter)
{
    heap_t *heap = limiter->ms;
    HEAP_ASSERT(heap && heap->magic == heap_t::good_magic);
    return *heap;
}

heap_chunk &heap_checked_chunk(heap_t &heap, void *block)
{
    heap_chunk *chunk = heap_chunk::of(block);
    HEAP_ASSERT(is_chunk(heap, chunk) && chunk->in_use());
    heap_chunk *next = chunk->next();
    HEAP_ASSERT(next->before_in_use() && (next == heap.fence || is_chunk(heap, next)));
    HEAP_ASSERT(is_owner(heap, chunk->owner()));
    heap_chunk *before = chunk->before_in_use() ? nullptr : chunk->free_before;
    HEAP_ASSERT(!before || (is_chunk(heap, before) && before->next() == chunk));
    return *chunk;
}

void heap_check(heap_t &heap)
{
    std::size_t free_bytes = 0;
    heap_for_each_chunk(heap, [&](heap_chunk &chunk) {
        HEAP_ASSERT(is_chunk(heap, &chunk));
        if (chunk.in_use()) {
            heap_checked_chunk(heap, chunk.memory());
            return;
        }
        // Adjacent free chunks are always merged.
        HEAP_ASSERT(chunk.before_in_use() && chunk.next()->in_use());
        HEAP_ASSERT(chunk.next()->free_before == &chunk);
        free_bytes += chunk.size();
    });
    HEAP_ASSERT(free_bytes == heap.free_bytes);
    std::size_t listed_bytes = heap.gap() ? heap.gap()->size() : 0;
    for (heap_free_chunks *side : {&heap.low_chunks, &heap.high_chunks}) {
        for (auto &level : side->lists) {
            for (heap_chunk *chunk : level) {
                for (; chunk; chunk = chunk->next_free) {
                    HEAP_ASSERT(is_chunk(heap, chunk) && !chunk->in_use());
                    HEAP_ASSERT(&heap.chunks_beside(*chunk) == side);
                    listed_bytes += chunk->size();
                }
            }
        }
    }
    HEAP_ASSERT(listed_bytes == heap.free_bytes);
}
