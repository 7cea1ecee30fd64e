// allocator.h: where the display list and the objects that it draws get their memory.
//
// An allocation that fails starts a reclaim cycle, which may compress or move the data of bands
// and patches: hold no pointer into those across an allocation, unless it is made with
// MIH_INHIBIT_RECLAIM.
#pragma once

#include <cstddef>
#include <new>
#include <utility>

#include "interpreter/render/surface/surface.h"
#include "interpreter/runtime/memory/memory_space.h"
#include "interpreter/runtime/records/ref_ptr.h"

// What an allocation is for. Reclaimers get these flags.
constexpr int DLALLOC_RESOURCE = 2;      // screens, tiles, patterns, the buffer manager's buffers
constexpr int DLALLOC_LIST = 8;          // contexts, entries, clips, glyphs, patches
constexpr int DLALLOC_REQUIREMENT = 16;  // lists for the buffer manager

// Null when memory is short. `flags` are one of those above, and MIH_ flags (memory_space.h).
void *DLAllocatorAlloc(PMspace *space, std::size_t size, int flags,
                       const char *file = __builtin_FILE(), int line = __builtin_LINE());

// Null leaves the memory as it was.
void *DLAllocatorRealloc(PMspace *space, void *memory, std::size_t size, int flags,
                         const char *file = __builtin_FILE(), int line = __builtin_LINE());

// Ignores null.
void DLAllocatorFree(void *memory, const char *file = __builtin_FILE(),
                     int line = __builtin_LINE());

// The allocators of planes. They are static, so a plane may outlive whoever made it.
extern DLallocator DLflatAllocator;          // one block, as DLAllocatorAlloc() gives it
extern DLallocator DLchainedAllocator;       // a chain of whatever blocks are free
extern DLallocator DLBMBandAllocator;        // the buffer manager's band and mask buffers
extern DLallocator DLBMRenderBandAllocator;  // its render band and render mask buffers

// Points `data` to `currentSize` new bytes, and records their allocator. False when that has no
// memory left.
bool DLAllocatePlane(DLallocator *allocator, DLsurfaceData *plane,
                     const char *file = __builtin_FILE(), int line = __builtin_LINE());

// A copy of `size` bytes in memory of `dstAllocator`, or null. Without a `srcAllocator` the bytes
// lie in one piece.
void *DLAllocatorDuplicate(DLallocator *srcAllocator, void *srcPtr, DLallocator *dstAllocator,
                           std::size_t size, const char *file = __builtin_FILE(),
                           int line = __builtin_LINE());

// The release operation of a counted record that lies at the start of its own block.
template <class T>
void DLDelete(RefCountObject *object, const char *file, int line)
{
    T *record = static_cast<T *>(object);
    record->~T();
    DLAllocatorFree(record, file, line);
}

// Makes a counted record in `memory`, a block of DLAllocatorAlloc(). Null when `memory` is.
template <class T, class... Arguments>
RefPtr<T> DLConstruct(void *memory, Arguments &&...arguments)
{
    if (!memory)
        return nullptr;
    T *record = new (memory) T(std::forward<Arguments>(arguments)...);
    record->refCount = 1;
    record->release = DLDelete<T>;
    return RefAdopt(record);
}
