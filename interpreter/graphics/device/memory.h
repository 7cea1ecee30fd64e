// memory.h: how the device interface and the page languages allocate.
//
// All of these take from the interpreter's memory space and return null when it has no more. An
// allocation may run the reclaimers, which free caches and move tables.
#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>

#include "interpreter/graphics/memory/memory_cache.h"

// What a block is for. It is passed to the reclaimers when the allocation fails.
enum PDImemoryClass : int {
    PDI_MEM_RECORD = 2,
    PDI_MEM_RASTER = 8,
    PDI_MEM_TEMPORARY = 16,
    PDI_MEM_CHARACTER = PDI_MEM_RECORD | MIH_INHIBIT_RECLAIM,  // without the reclaimers
};

// The three operations for one class of memory. `file` and `line` name the block when it leaks.
#define PDI_ALLOCATOR(allocate, reallocate, release, memoryClass)                                  \
    inline void *allocate(std::size_t size, const char *file = __builtin_FILE(),                   \
                          int line = __builtin_LINE())                                             \
    {                                                                                              \
        return pdiAlloc(&PMGlobalSpace, size, memoryClass, file, line);                            \
    }                                                                                              \
    inline void *reallocate(void *block, std::size_t size, const char *file = __builtin_FILE(),    \
                            int line = __builtin_LINE())                                           \
    {                                                                                              \
        return pdiRealloc(&PMGlobalSpace, block, size, memoryClass, file, line);                   \
    }                                                                                              \
    inline void release(void *block, const char *file = __builtin_FILE(),                          \
                        int line = __builtin_LINE())                                               \
    {                                                                                              \
        pdiFree(block, file, line);                                                                \
    }

PDI_ALLOCATOR(PDI1alloc, PDI1realloc, PDI1free, PDI_MEM_RECORD)
PDI_ALLOCATOR(PDI1fontAlloc, PDI1fontRealloc, PDI1fontFree, PDI_MEM_RECORD)
PDI_ALLOCATOR(PDI1charAlloc, PDI1charRealloc, PDI1charFree, PDI_MEM_CHARACTER)
PDI_ALLOCATOR(PDI1rastAlloc, PDI1rastRealloc, PDI1rastFree, PDI_MEM_RASTER)
PDI_ALLOCATOR(PDI1tempAlloc, PDI1tempRealloc, PDI1tempFree, PDI_MEM_TEMPORARY)

#undef PDI_ALLOCATOR

struct PDIfreeBlock {
    void operator()(void *block) const { pdiFree(block); }
};

// Owns a block.
template <class T>
using PDIowned = std::unique_ptr<T, PDIfreeBlock>;

// `count` value-initialised elements, or null.
template <class T>
PDIowned<T[]> PDInewArray(std::size_t count, int memoryClass = PDI_MEM_RECORD,
                          const char *file = __builtin_FILE(), int line = __builtin_LINE())
{
    static_assert(std::is_trivially_destructible_v<T>);
    auto *array =
        static_cast<T *>(pdiAlloc(&PMGlobalSpace, count * sizeof(T), memoryClass, file, line));
    if (array)
        std::uninitialized_value_construct_n(array, count);
    return PDIowned<T[]>(array);
}

// Resizes an array, or allocates it when it is null. New elements have no value. False leaves the
// array as it was.
template <class T>
bool PDIresizeArray(T *&array, std::size_t count, const char *file = __builtin_FILE(),
                    int line = __builtin_LINE())
{
    static_assert(std::is_trivially_copyable_v<T>);
    std::size_t size = count * sizeof(T);
    void *block = array ? PDI1realloc(array, size, file, line) : PDI1alloc(size, file, line);
    if (block)
        array = static_cast<T *>(block);
    return block != nullptr;
}
