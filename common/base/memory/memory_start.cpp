// memory_start.cpp: creates the heaps, and assigns the limiters to them.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/memory/allocation_log.h"
#include "common/base/memory/heap_layout.h"
#include "common/base/memory/memory_commands.h"
#include "common/base/memory/mlimiter.h"

namespace {

constexpr bool locked = true;  // create_mspace(): any thread may use the heap

void bind(mlimiter_t &limiter, heap_t *heap, std::uint32_t size)
{
    limiter.ms = heap;
    limiter.max = limiter.highest_max = size;
    limiter.current = limiter.highwater = 0;
    limiter.parent = nullptr;
}

}  // namespace

mlimiter_t *mem_init_uncached_heap(void *base, std::uint32_t region_size)
{
    heap_region_set(base, region_size);
    std::uint32_t size = region_size - heap_reserve;
    heap_t *uncachedHeap = create_mspace(size, locked);
    DBG_ASSERT(uncachedHeap != 0);
    mlimiter_t *uncachedLimiter = mlimiter_by_name("uncached");
    DBG_ASSERT(uncachedLimiter);
    bind(*uncachedLimiter, uncachedHeap, size);
    uncachedLimiter->lowest_max = size;
    return uncachedLimiter;
}

mlimiter_t *mem_init_sys_heap(void *base, std::uint32_t region_size)
{
    heap_region_set(base, region_size);
    std::uint32_t size = region_size - heap_reserve;
    heap_t *sysHeap = create_mspace(size, locked);
    DBG_ASSERT(sysHeap != 0);
    mlimiter_t *sysLimiter = mlimiter_by_name("syslimiter");
    DBG_ASSERT(sysLimiter);
    bind(*sysLimiter, sysHeap, size);
    sysLimiter->active = 1;
    DBG_ASSERT(size > sysLimiter->lowest_max);
    for (int i = mlimiter_first_sharing; mlimiter_t *limiter = mlimiter_by_index(i); ++i) {
        limiter->ms = sysHeap;
        limiter->max = std::min(limiter->max, size - sysLimiter->lowest_max);
        limiter->parent = sysLimiter;
    }
    // The stored settings (nvram.h) are charged to this limiter, and nobody else starts it.
    mlimiter_start(mlimiter_by_name("sys_retry_forever"));
    return sysLimiter;
}

mlimiter_t *mem_create_limiter_heap(std::uint32_t size, const char *limiter_name)
{
    constexpr std::uint32_t margin = 128;  // a block's overhead is less
    HEAP_ASSERT(mlimiter_by_name("syslimiter")->ms);
    mlimiter_t *lim = mlimiter_by_name(limiter_name);
    DBG_ASSERT(lim);
    heap_t *heap = create_mspace(size, locked);
    DBG_ASSERT(heap);
    bind(*lim, heap, size - margin);
    lim->lowest_max = lim->max;
    // The heap must really hold what the limiter promises, which a block's overhead counts against.
    void *ptr = mspace_malloc(lim, lim->max - margin);
    DBG_ASSERT(ptr);
    mspace_free(lim, ptr);
    return lim;
}

void mem_api_init()
{
    mem_log_init();
    mem_register_commands();
}
