/*
 * Keeps freed small blocks for reuse, in front of the block pool. pdiAlloc() rounds a small
 * request up to a size class and looks for a kept block of that class before it asks the pool;
 * pdiFree() keeps a block only if its size is exactly a class. The smallest class has a stack, and
 * the others share a list ordered by age. PDIMemProlog() has to come first, and nothing is kept
 * until PDIMemCacheEnable() switches the cache on. When memory runs out, the kept blocks go back
 * to the pool.
 */
#include "interpreter/graphics/memory/memory_cache.h"

#include <algorithm>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/poison.h"
#include "interpreter/runtime/memory/source_name.h"
#include "interpreter/runtime/memory/trace.h"

namespace {

constexpr std::uint32_t trace_cache = 0x800;  // of DBGPDI

// Sizes are rounded up so that a freed block fits the next request: the smallest one fills a block
// of the pool.
constexpr std::size_t size_step = BLOCKSIZE - sizeof(PMblockHeader);
constexpr std::size_t largest_cached = 6000;
// Rounding up a size within the limit therefore can't pass it, and the block is still small enough
// to be kept when it is freed.
static_assert(largest_cached % size_step == 0);

// A tiny block has `size_step` bytes, a big one more.
constexpr int max_tiny = 1000;
constexpr int max_big = 10;
// Blocks of 6000 bytes meet this limit before max_big: eight take 48000, and a ninth would make
// 54000.
constexpr std::size_t max_big_bytes = 50000;

// Stored in the cached block itself.
struct cached_block {
    cached_block *next;  // the one that was freed before
    // Kept up for big blocks only, as is the size: the tiny stack changes at its head alone.
    cached_block *newer;
    std::size_t size;
};
static_assert(sizeof(cached_block) <= size_step);

struct {
    struct {
        cached_block *head;
        cached_block *tail;
        int count;
        std::size_t bytes;
    } big;
    struct {
        cached_block *head;
        int count;
    } tiny;
    bool enabled;
} Cache;

std::size_t size_class(std::size_t size)
{
    // A request of size_step + 1 bytes becomes 2 * size_step, and the max() gives a size of 0 one
    // step too.
    return std::max<std::size_t>((size + size_step - 1) / size_step, 1) * size_step;
}

// Frees that a reclaimer makes must reach the pool.
bool is_cached(std::size_t size)
{
    return Cache.enabled && size <= largest_cached && !PMInReclaim(&PMGlobalSpace);
}

void unlink_big(cached_block *block)
{
    if (block->newer)
        block->newer->next = block->next;
    else
        Cache.big.head = block->next;
    if (block->next)
        block->next->newer = block->newer;
    else
        Cache.big.tail = block->newer;
    --Cache.big.count;
    Cache.big.bytes -= block->size;
}

// Expects a size that size_class() has rounded. Big blocks are searched from the newest, and must
// match exactly.
cached_block *take_cached(std::size_t size)
{
    if (size == size_step) {
        cached_block *block = Cache.tiny.head;
        if (block) {
            Cache.tiny.head = block->next;
            --Cache.tiny.count;
        }
        return block;
    }
    cached_block *block = Cache.big.head;
    while (block && block->size != size)
        block = block->next;
    if (block)
        unlink_big(block);
    return block;
}

void keep_tiny(cached_block *block)
{
    block->next = Cache.tiny.head;
    Cache.tiny.head = block;
    ++Cache.tiny.count;
}

// The oldest blocks make room for the new one.
void keep_big(cached_block *block, std::size_t size)
{
    *block = {Cache.big.head, nullptr, size};
    if (Cache.big.head)
        Cache.big.head->newer = block;
    else
        Cache.big.tail = block;
    Cache.big.head = block;
    ++Cache.big.count;
    Cache.big.bytes += size;
    // Stops before the new block at the head, since that one alone, with 6000 bytes at most, is
    // within both limits.
    while (Cache.big.count > max_big || Cache.big.bytes > max_big_bytes) {
        cached_block *oldest = Cache.big.tail;
        unlink_big(oldest);
        bitfieldFree(oldest);
    }
}

void free_all(cached_block *block)
{
    while (block) {
        // The link lies in the block itself, so it is read before the block is freed.
        cached_block *next = block->next;
        bitfieldFree(block);
        block = next;
    }
}

int ReclaimCache(int)
{
    int found = PDIMemCacheFlush();
    PDItraceReclaim("Reclaim PDI Memory Cache", found);
    return found;
}

void report_failure(std::size_t size, int flags, const char *file, int line)
{
    if ((DBGmask(DBGMEMORY) & MEMORY_TRACE_FAILURES) == 0)
        return;
    bitfieldStats stats{};
    bitfieldChkstats(&stats);
    BIOSprintf("pdiAlloc (%u, '%s', %d) failed with MIH_INHIBIT_NO_MEM_ERR = %s\n",
               static_cast<unsigned>(size), PMsourceName(file), line,
               flags & MIH_INHIBIT_NO_MEM_ERR ? "TRUE" : "FALSE");
    BIOSprintf("  pool size %u\n  bytes used %u\n  bytes free %u\n  largest free %u\n",
               stats.poolSize, stats.used, stats.free, stats.largestFree);
    BIOSprintf("  blocks used %u\n  blocks free %u\n", stats.usedSegments, stats.freeSpans);
    BIOSprintf("  wastage %u\n\n", stats.waste);
}

}  // namespace

void *pdiAlloc(PMspace *space, std::size_t size, int flags, const char *file, int line)
{
    DBGassert(space == &PMGlobalSpace);
    DBGassert(space->PDIMemPrologCalled);
    if (size == 0) {
        if (DBGenabled(DBG))
            BIOSprintf("pdiAlloc: Called to allocate zero bytes from %s:%d\n", PMsourceName(file),
                       line);
        return nullptr;
    }
    if (is_cached(size)) {
        std::size_t asked = size;
        // The rounded size also goes to the pool on a miss, so that the block fits a class when it
        // is freed.
        size = size_class(size);
        if (cached_block *block = take_cached(size)) {
            DBGprint(DBGPDI, trace_cache, "pdiAlloc (%d, '%s', %d) ==> %s BLOCK %p (%d bytes)\n",
                     static_cast<int>(asked), PMsourceName(file), line,
                     size == size_step ? "TINY" : "BIG", block, static_cast<int>(size));
            bitfieldReown(block, file, line);
            PMreveal(block, size);
            return block;
        }
        DBGprint(DBGPDI, trace_cache,
                 "pdiAlloc (%d, '%s', %d) not found in cache, so allocate %d\n",
                 static_cast<int>(asked), PMsourceName(file), line, static_cast<int>(size));
    }
    if (void *memory = PMallocate(space, size, flags, file, line))
        return memory;
    if (PDIMemCacheFlush())
        if (void *memory = bitfieldMalloc(size, file, line))
            return memory;
    // The handler only gets notice: there is no further try, and the caller still receives null.
    if ((flags & MIH_INHIBIT_NO_MEM_ERR) == 0 && space->noMemoryHandler)
        space->noMemoryHandler();
    report_failure(size, flags, file, line);
    return nullptr;
}

// Goes past the cache: the size isn't rounded here, so pdiFree() may later hand the block to the
// pool.
void *pdiRealloc(PMspace *space, void *memory, std::size_t size, int flags, const char *file,
                 int line)
{
    DBGassert(space == &PMGlobalSpace);
    DBGassert(space->PDIMemPrologCalled);
    return PMreallocate(space, memory, size, flags, file, line);
}

void pdiFree(void *memory, const char *file, int line)
{
    if (!memory)
        return;
    DBGassert(PMGlobalSpace.PDIMemPrologCalled);
    std::size_t size = bitfieldBlockSize(memory);
    // A block allocated unrounded, as while the cache is off, can fail the class test: for
    // size_step + 8 bytes the class is 2 * size_step. A full tiny stack turns the new block away,
    // whereas keep_big() drops its oldest.
    if (size == 0 || size != size_class(size) || !is_cached(size) ||
        (size == size_step && Cache.tiny.count == max_tiny)) {
        bitfieldFree(memory, file, line);
        return;
    }
    bitfieldReown(memory, __FILE__, __LINE__);
    PMNotifyReclaim(&PMGlobalSpace, __FILE__, __LINE__);
    cached_block *block = static_cast<cached_block *>(memory);
    // The links at the front stay readable for the lists; the rest is hidden until pdiAlloc()
    // reveals it.
    PMhide(block + 1, size - sizeof *block);
    if (size == size_step)
        keep_tiny(block);
    else
        keep_big(block, size);
}

std::size_t pdiBlockSize(const void *memory)
{
    return bitfieldBlockSize(memory);
}

std::uint8_t PDIMemProlog(PMspace *space)
{
    DBGassert(space == &PMGlobalSpace);
    DBGassert(!space->PDIMemPrologCalled);
    Cache = {};
    space->noMemoryHandler = nullptr;
    space->PDIMemPrologCalled = true;
    std::uint8_t id =
        PMRegisterReclaimSimple("ReclaimCache", space, PM_STEP_MEMORY_CACHE, ReclaimCache);
    space->reclaimerIds[PM_SLOT_CACHE] = id;
    return id;
}

void PDIMemEpilog(PMspace *space)
{
    if (!space->PDIMemPrologCalled)
        return;
    // The reclaimer is removed first, so that it can't be called once the state below is torn
    // down.
    PMUnregisterReclaim(space, space->reclaimerIds[PM_SLOT_CACHE]);
    space->reclaimerIds[PM_SLOT_CACHE] = PM_NO_RID;
    PDIMemCacheCleanup(PDICACHE_RECLAIM);
    space->noMemoryHandler = nullptr;
    space->PDIMemPrologCalled = false;
}

void PDItraceReclaim(const char *reclaimer, bool freed)
{
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS, "%s: %s memory reclaimed\n", reclaimer,
             freed ? "SOME" : "NO");
}

void PDIMemSetNoMemHandler(PMspace *space, void (*handler)())
{
    DBGassert(space->PDIMemPrologCalled);
    space->noMemoryHandler = handler;
}

// Returns the old setting, so that a caller can restore it. Switching off frees nothing: kept
// blocks wait for the next flush.
int PDIMemCacheEnable(int on)
{
    int previous = Cache.enabled;
    Cache.enabled = on != 0;
    return previous;
}

void PDIMemCacheCleanup(PDIcacheCleanup kind)
{
    static constexpr const char *names[] = {"PDICACHE_PAGE_BOUNDARY", "PDICACHE_JOB_BOUNDARY",
                                            "PDICACHE_RECLAIM"};
    DBGassert(kind >= PDICACHE_PAGE_BOUNDARY && kind <= PDICACHE_RECLAIM);
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS, "PDIMemCacheCleanup: %s call.\n", names[kind]);
    // The kind changes only the trace; each one empties the whole cache.
    PDIMemCacheFlush();
}

int PDIMemCacheFlush()
{
    bool found = Cache.big.head || Cache.tiny.head;
    cached_block *big = Cache.big.head;
    cached_block *tiny = Cache.tiny.head;
    // Both lists are detached before a block is freed, so they never lead to freed memory. The
    // enabled flag is left alone, and the cache can fill again.
    Cache.big = {};
    Cache.tiny = {};
    free_all(big);
    free_all(tiny);
    return found;
}
