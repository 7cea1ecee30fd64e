#include "interpreter/render/surface/allocator.h"

#include <algorithm>
#include <cstring>

#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr std::uint32_t trace_buffers = 0x200;

void *flat_alloc(DLallocator *allocator, std::size_t size, const char *file, int line)
{
    return DLAllocatorAlloc(allocator->space, size, DLALLOC_LIST, file, line);
}

void *flat_realloc(DLallocator *allocator, void *memory, std::size_t size, const char *file,
                   int line)
{
    return DLAllocatorRealloc(allocator->space, memory, size, DLALLOC_LIST, file, line);
}

void flat_free(DLallocator *, void *memory, const char *file, int line)
{
    DLAllocatorFree(memory, file, line);
}

void *flat_compact(DLallocator *, void *memory, const char *file, int line)
{
    std::size_t size = bitfieldBlockSize(memory);
    void *copy = bitfieldMalloc(size, file, line);
    if (!copy || copy > memory) {
        DLAllocatorFree(copy, file, line);
        return memory;
    }
    std::memcpy(copy, memory, size);
    DLAllocatorFree(memory, file, line);
    return copy;
}

// One block of a chain. Its data follows it.
struct segment {
    segment *next;
    std::size_t size;

    std::uint8_t *data() { return reinterpret_cast<std::uint8_t *>(this + 1); }
};

void chain_free(DLallocator *, void *memory, const char *file, int line)
{
    for (auto *each = static_cast<segment *>(memory); each;)
        DLAllocatorFree(std::exchange(each, each->next), file, line);
}

// The largest segment of at most `size` bytes that the pool has now, or null.
segment *new_segment(std::size_t size, const char *file, int line)
{
    std::size_t largest = bitfieldLargestFree();
    if (largest <= sizeof(segment))
        return nullptr;
    size = std::min(size, largest - sizeof(segment));
    void *newBlock = bitfieldMalloc(sizeof(segment) + size, file, line);
    return newBlock ? new (newBlock) segment{nullptr, size} : nullptr;
}

void *chain_alloc(DLallocator *allocator, std::size_t size, const char *file, int line)
{
    segment *first = nullptr;
    for (segment **link = &first; size > 0; link = &(*link)->next) {
        *link = new_segment(size, file, line);
        if (!*link) {
            chain_free(allocator, first, file, line);
            return nullptr;
        }
        size -= (*link)->size;
    }
    return first;
}

segment *shrink(segment *block, std::size_t size, const char *file, int line)
{
    block->size = size;
    void *shrunk = bitfieldRealloc(block, sizeof(segment) + size, file, line);
    DBGassert(shrunk != nullptr);
    return static_cast<segment *>(shrunk);
}

void *chain_realloc(DLallocator *allocator, void *memory, std::size_t size, const char *file,
                    int line)
{
    if (size == 0)
        return memory;
    auto *first = static_cast<segment *>(memory);
    segment **link = &first;
    for (; *link && (*link)->size < size; link = &(*link)->next)
        size -= (*link)->size;
    if (!*link) {
        *link = static_cast<segment *>(chain_alloc(allocator, size, file, line));
        return *link ? first : nullptr;
    }
    chain_free(allocator, std::exchange((*link)->next, nullptr), file, line);
    *link = shrink(*link, size, file, line);
    return first;
}

std::size_t chain_next(DLallocator *, void *memory, void **cursor)
{
    segment *next =
        *cursor ? (static_cast<segment *>(*cursor) - 1)->next : static_cast<segment *>(memory);
    *cursor = next ? next->data() : nullptr;
    return next ? next->size : 0;
}

// Fills `target` from the front of the chain `old`, and returns what is left of that.
segment *move_front(segment *old, segment *target, const char *file, int line)
{
    for (std::size_t filled = 0; filled < target->size;) {
        std::size_t part = std::min(old->size, target->size - filled);
        std::memcpy(target->data() + filled, old->data(), part);
        filled += part;
        if (part == old->size) {
            DLAllocatorFree(std::exchange(old, old->next), file, line);
        } else {
            std::memmove(old->data(), old->data() + part, old->size - part);
            old = shrink(old, old->size - part, file, line);
        }
    }
    return old;
}

// Rebuilds the chain from the largest free blocks, as long as those hold a whole old segment.
void *chain_compact(DLallocator *, void *memory, const char *file, int line)
{
    auto *first = static_cast<segment *>(memory);
    std::size_t total = 0;
    for (segment *each = first; each; each = each->next)
        total += each->size;
    for (segment **link = &first; *link; link = &(*link)->next) {
        if (bitfieldLargestFree() < sizeof(segment) + (*link)->size)
            break;
        segment *larger = new_segment(total, file, line);
        if (!larger)
            break;
        larger->next = move_front(*link, larger, file, line);
        *link = larger;
        total -= larger->size;
    }
    return first;
}

struct buffer_source {
    const char *name;
    BMclass band;
    BMclass mask;
};

buffer_source source_of(const DLallocator *allocator)
{
    if (allocator == &DLBMBandAllocator)
        return {"DLBMBand", BMClassBand, BMClassMask};
    return {"DLBMRenderBand", BMClassRBand, BMClassRMask};
}

void *DLBMBandAllocSurfaceData(DLallocator *allocator, DLsurfaceData *surfaceData, const char *file,
                               int line)
{
    DBGassert(surfaceData->uncompressedSize == surfaceData->currentSize);
    buffer_source source = source_of(allocator);
    BMclass kind = surfaceData->plane == planeMask ? source.mask : source.band;
    void *buffer = BuffMgrGetBuffer(kind, surfaceData->currentSize, file, line);
    DBGprint(DBGRENDERERS, trace_buffers, "%sAllocSurfaceData(%s, %s) returns %p\n", source.name,
             BuffMgrClassName(kind), DLplaneShortName(surfaceData->plane), buffer);
    return buffer;
}

void DLBMBandFree(DLallocator *allocator, void *buffer, const char *file, int line)
{
    DBGprint(DBGRENDERERS, trace_buffers, "%sFree(%p)\n", source_of(allocator).name, buffer);
    int rval = BuffMgrReleaseBuffer(buffer, file, line);
    DBGassert(rval == BM_OK);
}

constexpr RefCountObject never_released{1, nullptr};

}  // namespace

// In the order of the record: allocSurfaceData, alloc, realloc, free, nextSegment, compact, space.
DLallocator DLflatAllocator{never_released, nullptr, flat_alloc,   flat_realloc,
                            flat_free,      nullptr, flat_compact, &PMGlobalSpace};
DLallocator DLchainedAllocator{never_released, nullptr,    chain_alloc,   chain_realloc,
                               chain_free,     chain_next, chain_compact, &PMGlobalSpace};
DLallocator DLBMBandAllocator{never_released, DLBMBandAllocSurfaceData, nullptr, nullptr,
                              DLBMBandFree};
DLallocator DLBMRenderBandAllocator{never_released, DLBMBandAllocSurfaceData, nullptr, nullptr,
                                    DLBMBandFree};

void *DLAllocatorAlloc(PMspace *space, std::size_t size, int flags, const char *file, int line)
{
    return PMallocate(space, size, flags, file, line);
}

void *DLAllocatorRealloc(PMspace *space, void *memory, std::size_t size, int flags,
                         const char *file, int line)
{
    return PMreallocate(space, memory, size, flags, file, line);
}

void DLAllocatorFree(void *memory, const char *file, int line)
{
    if (memory)
        bitfieldFree(memory, file, line);
}

bool DLAllocatePlane(DLallocator *allocator, DLsurfaceData *plane, const char *file, int line)
{
    plane->allocator = allocator;
    if (allocator->allocSurfaceData)
        plane->data = allocator->allocSurfaceData(allocator, plane, file, line);
    else
        plane->data = allocator->alloc(allocator, plane->currentSize, file, line);
    return plane->data != nullptr;
}

void *DLAllocatorDuplicate(DLallocator *srcAllocator, void *srcPtr, DLallocator *dstAllocator,
                           std::size_t size, const char *file, int line)
{
    DBGassert(srcPtr != NULL);
    DBGassert(dstAllocator != NULL);
    DBGassert(size != 0);
    void *copy =
        dstAllocator->alloc ? dstAllocator->alloc(dstAllocator, size, file, line) : nullptr;
    if (copy)
        DLAllocatorCopy(srcAllocator, srcPtr, dstAllocator, copy, size);
    return copy;
}
