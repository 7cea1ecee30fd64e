#include "common/base/memory/memory.h"

#include <cstring>
#include <limits>

#include "common/base/debug/logger.h"
#include "common/base/memory/allocation_log.h"
#include "common/base/memory/heap_layout.h"
#include "common/base/memory/log_ids.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/memory/origin.h"
#include "common/devices/config/hwconfig.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t largest_size =
    std::numeric_limits<std::uint32_t>::max() - sizeof(mem_block_trailer_t);

mlimiter_t *or_system(mlimiter_t *limiter)
{
    static mlimiter_t *const system = mlimiter_by_name("syslimiter");
    return limiter ? limiter : system;
}

// Tries until there is a block or the limiter's strategy gives up.
template <typename Attempt>
void *persist(mlimiter_t *limiter, std::uint32_t size, Attempt attempt)
{
    for (;;) {
        void *block = attempt();
        if (block || !limiter->strategy || limiter->strategy(limiter, size) != 1)
            return block;
    }
}

void *new_block(mlimiter_t *limiter, std::uint32_t size, int align, bool zeroed)
{
    size += sizeof(mem_block_trailer_t);
    if (align > mem_natural_align) {
        void *block = mspace_memalign(limiter, static_cast<std::uint16_t>(align), size);
        if (block && zeroed)
            std::memset(block, 0, size);
        return block;
    }
    if (limiter->active == 0)
        LOG_LINE(mem_log_id, LOG_ERR, "inactive limiter! call start limiter\n");
    return zeroed ? mspace_calloc(limiter, 1, size) : mspace_malloc(limiter, size);
}

// Records the caller's file and line in the block. `size` is what the caller may use.
void *sign(void *block, std::uint32_t size, const char *file, int line)
{
    if (!block)
        return nullptr;
    mem_log_add(block, size, file, line);
    heap_chunk &chunk = *heap_chunk::of(block);
    std::uint32_t seconds = tx_time_get() / TX_TICKS_PER_SECOND;
    mem_trailer(chunk) = {.file = file,
                          .line = static_cast<std::uint16_t>(line),
                          .time = static_cast<std::uint16_t>(seconds)};
    heap_unpoison_block(chunk, size);
    return block;
}

void *allocate(mlimiter_t *limiter, std::uint32_t size, int align, bool zeroed, const char *file,
               int line)
{
    if (size > largest_size)
        return nullptr;
    limiter = or_system(limiter);
    void *block = persist(limiter, size, [=] { return new_block(limiter, size, align, zeroed); });
    return sign(block, size, file, line);
}

// Allocates from the start of a cache line, on one side of the heap whatever the limiter's is.
void *allocate_on_side(mlimiter_t *limiter, std::uint32_t size, bool on_high_side, const char *file,
                       int line)
{
    if (size > largest_size)
        return nullptr;
    const std::uint32_t whole_size = size + sizeof(mem_block_trailer_t);
    void *block = persist(limiter, size, [=] {
        return mspace_memalign_at(limiter, cpu_cache_line_size, whole_size, on_high_side);
    });
    return sign(block, size, file, line);
}

}  // namespace

void *mem_malloc_limited(mlimiter_t *limiter, std::uint32_t size, int align, const char *file,
                         int line)
{
    constexpr bool zeroed = false;
    return allocate(limiter, size, align, zeroed, file, line);
}

void *mem_calloc_limited(mlimiter_t *limiter, std::uint32_t count, std::uint32_t size, int align,
                         const char *file, int line)
{
    std::uint64_t total = std::uint64_t{count} * size;
    if (total > largest_size)
        return nullptr;
    constexpr bool zeroed = true;
    return allocate(limiter, total, align, zeroed, file, line);
}

void *mem_realloc_limited(mlimiter_t *limiter, void *pointer, std::uint32_t size, const char *file,
                          int line)
{
    if (size == 0) {
        mem_free(pointer);
        return nullptr;
    }
    if (size > largest_size)
        return nullptr;
    limiter = or_system(limiter);
    void *block = persist(limiter, size, [=] {
        return mspace_realloc(limiter, pointer, size + sizeof(mem_block_trailer_t));
    });
    if (block)
        mem_log_remove(pointer);
    return sign(block, size, file, line);
}

void *mem_malloc_uncached(void **out, std::uint32_t size, int align, const char *file, int line)
{
    static mlimiter_t *const uncached = mlimiter_by_name("uncached");
    if (size > largest_size)
        return nullptr;
    auto alignment =
        static_cast<std::uint16_t>(align > mem_natural_align ? align : mem_natural_align);
    void *block = mspace_memalign(uncached, alignment, size + sizeof(mem_block_trailer_t));
    if (out)
        *out = block;
    return sign(block, size, file, line);
}

void *mem_malloc_brief(mlimiter_t *limiter, std::uint32_t size, const char *file, int line)
{
    constexpr bool on_high_side = false;
    return allocate_on_side(limiter, size, on_high_side, file, line);
}

void *mem_malloc_lasting(std::uint32_t size, const char *file, int line)
{
    constexpr bool on_high_side = true;
    return allocate_on_side(or_system(mem_system), size, on_high_side, file, line);
}

void mem_free(void *pointer)
{
    mem_log_remove(pointer);
    heap_free(pointer);
}

// --- objects

void *operator new(std::size_t size, mlimiter_t *limiter, const char *file, int line) noexcept
{
    return size > largest_size ? nullptr
                               : mem_malloc_limited(limiter, size, mem_natural_align, file, line);
}

void *operator new[](std::size_t size, mlimiter_t *limiter, const char *file, int line) noexcept
{
    return operator new(size, limiter, file, line);
}

void operator delete(void *pointer, mlimiter_t *, const char *, int) noexcept
{
    mem_free(pointer);
}

void operator delete[](void *pointer, mlimiter_t *, const char *, int) noexcept
{
    mem_free(pointer);
}

// --- statistics

std::uint32_t mem_get_free_size()
{
    return mem_get_heap_free_size(nullptr);
}

std::uint32_t mem_get_total_size()
{
    return hwconfig_ddr_size();
}

std::uint32_t mem_get_heap_free_size(mlimiter_t *limiter)
{
    return heap_free_bytes(&heap_of(or_system(limiter)));
}

std::uint32_t mem_get_heap_max_footprint(mlimiter_t *limiter)
{
    return mspace_footprint(&heap_of(or_system(limiter)));
}

std::uint32_t mem_get_limiter_headroom(mlimiter_t *limiter)
{
    limiter = or_system(limiter);
    // After the heap was redistributed, a limiter may hold more than its maximum.
    return limiter->max > limiter->current ? limiter->max - limiter->current : 0;
}
