// heap_report.cpp: what a heap holds, for the memory commands. Reports that walk the chunks check
// the heap first, and hold its lock meanwhile. The reports are logged as LOG_ERR, since that level
// prints by default; only the counts of heap_print_treebins() print at any level.
#include <iterator>

#include "common/base/debug/logger.h"
#include "common/base/memory/heap_layout.h"
#include "common/base/memory/log_ids.h"

namespace {

std::uint32_t gap_size(const heap_t &heap)
{
    return heap.gap() ? heap.gap()->size() : 0;
}

template <typename Visitor>
void for_each_free(heap_t &heap, Visitor visit)
{
    heap_for_each_chunk(heap, [&](heap_chunk &chunk) {
        if (!chunk.in_use())
            visit(chunk);
    });
}

// How the chunks beyond the small sizes are counted: two ranges for each power of two.
constexpr const char *range_labels[] = {
    "256-384    ", "384-512    ", "512-768    ", "768-1KB    ", "1KB-1.5KB  ", "1.5KB-2KB  ",
    "2KB-3KB    ", "3KB-4KB    ", "4KB-6KB    ", "6KB-8KB    ", "8KB-12KB   ", "12KB-16KB  ",
    "16KB-24KB  ", "24KB-32KB  ", "32KB-48KB  ", "48KB-64KB  ", "64KB-96KB  ", "96KB-128KB ",
    "128KB-192KB", "192KB-256KB", "256KB-384KB", "384KB-512KB", "512KB-768KB", "768KB-1MB  ",
    "1MB-1.5MB  ", "1.5MB-2MB  ", "2MB-3MB    ", "3MB-4MB    ", "4MB-6MB    ", "6MB-8MB    ",
    "8MB-12MB   ", "12MB+      ",
};

unsigned range_of(std::size_t size)
{
    unsigned range = 0;
    for (std::size_t end = heap_small_limit; range + 1 < std::size(range_labels); ++range) {
        end += range % 2 == 0 ? end / 2 : end / 3;  // 256, 384, 512, 768, ...
        if (size < end)
            break;
    }
    return range;
}

}  // namespace

heap_mallinfo mspace_mallinfo(heap_t *heap)
{
    heap_guard guard{*heap};
    heap_check(*heap);
    std::uint32_t free_chunks = 0;
    for_each_free(*heap, [&](heap_chunk &) { ++free_chunks; });
    return {
        .arena = heap->footprint,
        .ordblks = free_chunks,
        .usmblks = heap->footprint,
        .uordblks = heap->footprint - heap->free_bytes,
        .fordblks = heap->free_bytes,
        .keepcost = gap_size(*heap),
    };
}

void heap_stats(heap_t *heap)
{
    heap_guard guard{*heap};
    heap_check(*heap);
    std::uint32_t in_use = 0;
    heap_for_each_chunk(*heap, [&](heap_chunk &chunk) {
        auto size = static_cast<std::uint32_t>(chunk.size());
        if (chunk.in_use())
            in_use += size;
        else
            LOG_LINE(mem_log_id, LOG_ERR, "Free: 0x%08x size %10lu\n", as_number(&chunk), size);
    });
    LOG_LINE(mem_log_id, LOG_ERR, "max system bytes = %10lu\n", heap->footprint);
    LOG_LINE(mem_log_id, LOG_ERR, "system bytes     = %10lu\n", heap->footprint);
    LOG_LINE(mem_log_id, LOG_ERR, "in use bytes     = %10lu\n", in_use);
    LOG_LINE(mem_log_id, LOG_ERR, "in free bytes    = %10lu\n", heap->free_bytes);
    LOG_LINE(mem_log_id, LOG_ERR, "topsize bytes    = %10lu\n", gap_size(*heap));
}

void heap_print_smallbins(mlimiter_t *limiter)
{
    heap_t &heap = heap_of(limiter);
    heap_guard guard{heap};
    heap_check(heap);
    std::uint32_t counts[heap_classes] = {};
    for_each_free(heap, [&](heap_chunk &chunk) {
        if (chunk.size() < heap_small_limit)
            ++counts[chunk.size() / heap_granule];
    });
    LOG_LINE(mem_log_id, LOG_ERR, "print_smallbins:\n");
    std::uint32_t total = 0;
    for (unsigned index = 0; index < heap_classes; ++index) {
        auto size = static_cast<std::uint32_t>(index * heap_granule);
        total += counts[index] * size;
        if (counts[index] > 0)
            LOG_LINE(mem_log_id, LOG_ERR, "size %d   count %d\n", size, counts[index]);
    }
    LOG_LINE(mem_log_id, LOG_ERR, "total   = %10lu\n", total);
}

void heap_print_treebins(mlimiter_t *limiter, bool list_chunks)
{
    heap_t &heap = heap_of(limiter);
    heap_guard guard{heap};
    heap_check(heap);
    std::uint32_t counts[std::size(range_labels)] = {};
    std::uint32_t total = 0;
    LOG_LINE(mem_log_id, LOG_ERR, "print_treebins:\n");
    for_each_free(heap, [&](heap_chunk &chunk) {
        auto size = static_cast<std::uint32_t>(chunk.size());
        if (size < heap_small_limit)
            return;
        ++counts[range_of(size)];
        total += size;
        if (list_chunks)
            LOG_LINE(mem_log_id, LOG_ERR, "Tree: 0x%08x size %10lu\n", as_number(&chunk), size);
    });
    for (unsigned range = 0; range < std::size(range_labels); ++range) {
        if (counts[range] > 0)
            dbg_printf("size %s   count %d\n", range_labels[range], counts[range]);
    }
    LOG_LINE(mem_log_id, LOG_ERR, "total   = %10lu\n", total);
}

void heap_mstate_info(const char *name, mlimiter_t *limiter)
{
    heap_t &heap = heap_of(limiter);
    heap_guard guard{heap};
    LOG_LINE(mem_log_id, LOG_ERR,
             "%s\n smallmap           0x%x\n  levelmap           0x%x\n  topsize            %d\n"
             "  top                0x%x\n  footprint          %d\n  seg.base           0x%x\n"
             "  seg.size           %d\n",
             name, heap.low_chunks.class_maps[0] | heap.high_chunks.class_maps[0],
             heap.low_chunks.level_map | heap.high_chunks.level_map, gap_size(heap),
             as_number(heap.gap()), heap.footprint, as_number(&heap), heap.footprint);
}

void heap_mallinfo_print(mlimiter_t *limiter)
{
    heap_mallinfo info = mspace_mallinfo(&heap_of(limiter));
    LOG_LINE(mem_log_id, LOG_ERR,
             "Heap\n  arena (poolsize)           %d\n  ordblks (freechunks)       %d\n"
             "  hblkhd                     %d\n  usmblks (highwater)        %d\n"
             "  uordblks (inuse)           %d\n  fordblks (free)            %d\n"
             "  keepcost (sbrk returnable) %d\n",
             info.arena, info.ordblks, 0, info.usmblks, info.uordblks, info.fordblks,
             info.keepcost);
}
