// memory_cache.h: a cache of freed blocks in front of the memory space.
//
// Recently freed blocks of common sizes are kept and handed out again. When the pool is full,
// memory is reclaimed, then the cache gives up its blocks, and at last the handler that a language
// installed is told. Usable between PDIMemProlog() and PDIMemEpilog().
#pragma once

#include <cstddef>
#include <cstdint>

#include "interpreter/runtime/memory/memory_space.h"

// Why the cache is emptied: for the trace.
enum PDIcacheCleanup { PDICACHE_PAGE_BOUNDARY, PDICACHE_JOB_BOUNDARY, PDICACHE_RECLAIM };

// Null when the size is 0 or no memory can be had. `flags` are those of PMallocate().
void *pdiAlloc(PMspace *space, std::size_t size, int flags, const char *file = __builtin_FILE(),
               int line = __builtin_LINE());

// Null leaves the block as it was, except that a size of 0 frees it.
void *pdiRealloc(PMspace *space, void *memory, std::size_t size, int flags,
                 const char *file = __builtin_FILE(), int line = __builtin_LINE());

// Ignores null.
void pdiFree(void *memory, const char *file = __builtin_FILE(), int line = __builtin_LINE());
std::size_t pdiBlockSize(const void *memory);

// Returns the id of the cache's own reclaimer. The cache keeps nothing until it is enabled.
std::uint8_t PDIMemProlog(PMspace *space);
void PDIMemEpilog(PMspace *space);

// Ends the line that the reclaim cycle's trace has begun for a reclaimer.
void PDItraceReclaim(const char *reclaimer, bool freed);

// Called when pdiAlloc() is about to fail, unless its flags hold MIH_INHIBIT_NO_MEM_ERR. May be
// null.
void PDIMemSetNoMemHandler(PMspace *space, void (*handler)());

int PDIMemCacheEnable(int on);  // returns the previous setting
void PDIMemCacheCleanup(PDIcacheCleanup kind);
int PDIMemCacheFlush();  // returns 1 when it gave something back
