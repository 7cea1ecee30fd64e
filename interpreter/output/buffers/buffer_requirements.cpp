// What the pages ask for, and how the pools grow and shrink to follow it.

#include <algorithm>
#include <new>

#include "interpreter/output/buffers/pools.h"
#include "interpreter/render/surface/allocator.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

// The link to the page's record, or the null link at the end of the list.
BMcontextRecord **find_context(const void *context)
{
    // Walking along the links instead of the records lets BuffMgrRemoveRequirements() unlink a
    // record without knowing its predecessor; the head needs no special case.
    BMcontextRecord **link = &BMmanager.contexts;
    while (*link && (*link)->context != context)
        link = &(*link)->next;
    return link;
}

// A pool holds as many buffers as the most demanding page has needed so far. It goes when all pages
// are gone and later ones need none of its class.
void BuffMgrcalcHighWater()
{
    for (const BMcontextRecord *each = BMmanager.contexts; each; each = each->next)
        for (int c = BMClassBand; c < BMClassMax; ++c) {
            // Pages share the buffers, so their needs are not summed. Count and size are raised
            // separately: one page with 5 of 1000 bytes and another with 3 of 40000 give 5 of
            // 40000.
            BMneed &high = BMmanager.high_water[c];
            high.count = std::max(high.count, each->required[c].count);
            high.size = std::max(high.size, each->required[c].size);
        }
    for (int c = BMClassBand; c < BMClassMax; ++c) {
        BMneed &required = BMmanager.pools[c].required;
        BMneed high = BMmanager.high_water[c];
        // A count of 0 occurs for a class that no page has needed since the high water was last
        // reset; its pool may then go. Otherwise the count doesn't fall: a pool of 5 stays at 5
        // when the next page needs 3.
        required.count = high.count == 0 ? 0 : std::max(required.count, high.count);
        required.size = std::max(required.size, high.size);
    }
}

// The entry must have no buffer yet, or its memory would be lost. On failure the buffer stays
// null, so a later adjustment tries again.
bool allocate_buffer(PMspace *space, BMpool &pool, BMpoolEntry &entry)
{
    entry.buffer = PMallocate(space, pool.size, DLALLOC_RESOURCE);
    if (!entry.buffer) {
        BMtrace(BMTRACE_POOLS, "BuffMgrAdjustAllocations: Buffer alloc failed!\n");
        return false;
    }
    entry.size = pool.size;
    // Lets undo_adjustment() tell this buffer from those of earlier adjustments.
    entry.is_new = true;
    BMtrace(BMTRACE_POOLS, "BuffMgrAdjustAllocations: Allocated buffer %d class %s size %d @ %p\n",
            static_cast<int>(&entry - pool.entries), pool.name(), pool.size, entry.buffer);
    return true;
}

bool any_in_use(BMpool &pool)
{
    return std::any_of(pool.begin(), pool.end(), [](const auto &entry) { return entry.in_use; });
}

// Surplus buffers go, unless somebody holds one of the pool.
void reduce_pool(BMpool &pool)
{
    BMtrace(BMTRACE_POOLS,
            "BuffMgrAdjustAllocations: reducing pool Count for %s\n   reducing from %d entries to "
            "%d, pool @ %p\n",
            pool.name(), pool.count, pool.required.count, pool.entries);
    if (any_in_use(pool)) {
        BMtrace(BMTRACE_POOLS,
                "BuffMgrAdjustAllocations: aborting pool reduction for %s\n\t\tBANDS IN USE!\n",
                pool.name());
        // Taking the present count as the requirement keeps the pool as it is.
        // BuffMgrcalcHighWater() sets it to 0 again if the class is still not needed, and the
        // reduction is then tried anew.
        pool.required.count = pool.count;
        return;
    }
    // Entries go from the end, so the remaining ones keep their numbers and the table has no gaps.
    while (pool.count > pool.required.count) {
        --pool.count;
        BMtrace(BMTRACE_POOLS, "   Freeing Pool index %d\n", pool.count);
        BMfreeBuffer(pool.entries[pool.count]);
    }
    if (pool.count == 0) {
        bitfieldFree(pool.entries);
        // This also clears the required size, so adjust_pool() finds nothing more to do for this
        // pool.
        pool = {};
    }
}

// Frees the buffers, which are too small now, so that adjust_pool() allocates larger ones. Those
// that are held go with the first adjustment after their release.
int enlarge_buffers(BMpool &pool)
{
    int result = BM_OK;
    // allocate_buffer() takes its size from here, so this has to be set before adjust_pool() fills
    // the empty entries.
    pool.size = pool.required.size;
    for (BMpoolEntry &entry : pool) {
        if (!entry.in_use) {
            BMfreeBuffer(entry);
        } else {
            BMtrace(BMTRACE_POOLS,
                    "BuffMgrAdjustAllocations: Size adjustment request with band in use\n   "
                    "bandSize %d, band size required %d\n",
                    entry.size, pool.size);
            // BuffMgrGetBuffer() skips the entry from now on. With 2 bands of 1000, one of them
            // held, and 5000 required, just one new band can be had until the other is released
            // and the pool adjusted.
            entry.free_on_release = true;
            result = BM_IN_USE;
        }
    }
    return result;
}

// The table may move, so a pointer to an entry must not be kept across an adjustment. The pool is
// changed after the allocation has succeeded, not before.
int grow_pool(PMspace *space, BMpool &pool)
{
    void *entries = PMreallocate(space, pool.entries, pool.required.count * sizeof(BMpoolEntry),
                                 DLALLOC_RESOURCE);
    if (!entries) {
        BMtrace(BMTRACE_POOLS, "BuffMgrAdjustAllocations: Pool realloc failed!\n");
        return BM_NO_MEMORY;
    }
    pool.entries = static_cast<BMpoolEntry *>(entries);
    // pool.end() still follows from the old count, so just the added entries are filled. Setting
    // the count first would leave them uninitialized.
    std::fill(pool.end(), pool.entries + pool.required.count, BMpoolEntry{});
    pool.count = pool.required.count;
    BMtrace(BMTRACE_POOLS, "BuffMgrAdjustAllocations: Allocated %d pool entries for %s @ %p\n",
            pool.count, pool.name(), entries);
    return BM_OK;
}

// The order matters: outdated and surplus buffers are freed before new ones are allocated, and the
// size and the table are settled before the empty entries are filled.
int adjust_pool(PMspace *space, BMpool &pool)
{
    for (BMpoolEntry &entry : pool)
        if (!entry.in_use && entry.free_on_release)
            BMfreeBuffer(entry);
    if (pool.required.count < pool.count)
        reduce_pool(pool);
    int result = BM_OK;
    if (pool.size < pool.required.size)
        result = enlarge_buffers(pool);
    if (pool.required.count > pool.count && grow_pool(space, pool) != BM_OK)
        return BM_NO_MEMORY;
    // Empty entries come from enlarge_buffers(), from grow_pool(), from the outdated buffers freed
    // above, or from an earlier adjustment that failed.
    for (BMpoolEntry &entry : pool)
        if (!entry.buffer && !allocate_buffer(space, pool, entry))
            return BM_NO_MEMORY;
    return result;
}

// Frees the buffers of an adjustment that ran out of memory, and forgets what it was for. Otherwise
// one page that is too large would make every later page ask for its buffers too.
void undo_adjustment(BMpool &pool)
{
    for (BMpoolEntry &entry : pool) {
        if (!entry.is_new)
            continue;
        BMtrace(BMTRACE_MEMORY, "alloc_failure_cleanup: Freeing band buffer class %s at %p\n",
                pool.name(), entry.buffer);
        BMfreeBuffer(entry);
    }
    pool.required = {};
    // The pool size was already raised to what could not be allocated. If it stayed at 600000, a
    // later page that needs 60000 would still get allocations of 600000, as adjust_pool() only
    // ever raises it. It becomes the largest size still there, or 0.
    pool.size = 0;
    for (const BMpoolEntry &entry : pool)
        if (!entry.free_on_release)
            pool.size = std::max(pool.size, entry.size);
}

int BuffMgrAdjustAllocations(PMspace *space)
{
    int result = BM_OK;
    for (BMpool &pool : BMmanager.pools) {
        int pool_result = adjust_pool(space, pool);
        // A BM_IN_USE from one pool is kept when later ones succeed, and BM_NO_MEMORY replaces it
        // and ends the loop.
        if (pool_result != BM_OK)
            result = pool_result;
        if (result == BM_NO_MEMORY)
            break;
    }
    if (result == BM_NO_MEMORY) {
        // Every pool is undone, not just the one that failed, since those before it may have taken
        // memory for the same page.
        std::ranges::for_each(BMmanager.pools, undo_adjustment);
        BMmanager.high_water = {};
    }
    // The mark is valid for one adjustment. If it stayed, a later failure would free buffers that
    // pages already hold.
    for (BMpool &pool : BMmanager.pools)
        for (BMpoolEntry &entry : pool)
            entry.is_new = false;
    if (result != BM_OK && BMtracing(BMTRACE_CONTEXTS)) {
        BIOSprintf("Allocation Failure Cleanup\n");
        BuffMgrPrintDetail();
        BuffMgrPrintContexts();
    }
    return result;
}

}  // namespace

int BMcontextCount()
{
    int count = 0;
    for (const BMcontextRecord *each = BMmanager.contexts; each; each = each->next)
        ++count;
    return count;
}

void BuffMgrFreeRequirementList(BMrequirementRecord *requirements)
{
    while (requirements) {
        // The link has to be read before the item that holds it is freed.
        BMrequirementRecord *next = requirements->next;
        bitfieldFree(requirements);
        requirements = next;
    }
}

// The page's record is updated before the pools, and it stays when the pools run out of memory.
// Its needs would then enter the next high water again, which is why the caller has to remove the
// page.
int BuffMgrAddRequirements(PMspace *space, const void *context,
                           const BMrequirementRecord *requirements)
{
    DBGassert(space && context && requirements);
    BMcontextRecord *record = *find_context(context);
    if (!record) {
        void *memory = PMallocate(space, sizeof *record, DLALLOC_RESOURCE);
        if (!memory)
            return BM_NO_MEMORY;
        record = new (memory) BMcontextRecord{BMmanager.contexts, context, {}};
        BMmanager.contexts = record;
    }
    for (; requirements; requirements = requirements->next) {
        DBGassert(requirements->bufferClass < BMClassMax);
        BMneed &required = record->required[requirements->bufferClass];
        // Counts add up, also when a class occurs twice in the list, while the largest size
        // applies to all: 3 of 40000 and then 2 of 1000 make 5 of 40000.
        required.count += requirements->count;
        required.size = std::max(required.size, requirements->size);
    }
    if (BMtracing(BMTRACE_CONTEXTS)) {
        BIOSprintf("BuffMgrAddRequirements: New Requirements\n");
        BuffMgrPrintReqs(record->required, "");
        BIOSprintf("BuffMgrAddRequirements: Adding context %p, count = %d\n", context,
                   BMcontextCount());
    }
    // This sets what each pool requires, which the adjustment then reads.
    BuffMgrcalcHighWater();
    return BuffMgrAdjustAllocations(space);
}

int BuffMgrSubtractRequirements(PMspace *space, const void *context,
                                const BMrequirementRecord *requirements)
{
    DBGassert(space && context && requirements);
    BMcontextRecord *record = *find_context(context);
    if (!record) {
        BIOSprintf("BuffMgrSubtractRequirements: requested context %p not found.\n", context);
        return BM_NOT_FOUND;
    }
    for (; requirements; requirements = requirements->next) {
        DBGassert(requirements->bufferClass < BMClassMax);
        BMneed &required = record->required[requirements->bufferClass];
        if (requirements->count > required.count)
            BIOSprintf("BuffMgrMergeRequirements: Sub operation results in negative count\n");
        // Limited so that the unsigned count can't wrap: taking 3 from 2 leaves 0, after the
        // message above.
        required.count -= std::min(required.count, requirements->count);
        // The size is forgotten when the last buffer of the class goes. Until then it stays, even
        // if the item that needed it was subtracted.
        if (required.count == 0)
            required = {};
    }
    // The high water doesn't fall here, so pools normally keep their buffers. The adjustment still
    // replaces those that were too small and have been released since.
    BuffMgrcalcHighWater();
    return BuffMgrAdjustAllocations(space);
}

// Forgets the page but leaves the pools alone, so removing it needs no memory and can't fail for
// lack of it.
int BuffMgrRemoveRequirements(PMspace *, const void *context)
{
    ++BMmanager.removals;
    BMtrace(BMTRACE_CONTEXTS, "BuffMgrRemoveRequirements: called %d\n", BMmanager.removals);
    BMcontextRecord **link = find_context(context);
    BMcontextRecord *record = *link;
    if (record) {
        BMtrace(BMTRACE_CONTEXTS, "BuffMgrRemoveRequirements: Freed requirements for %p from %p\n",
                context, record);
        *link = record->next;
        bitfieldFree(record);
    }
    // With the last page gone, the next one starts a new high water. Its BuffMgrAddRequirements()
    // then drops the pools of classes it doesn't need, unless a buffer of theirs is held.
    if (!BMmanager.contexts)
        BMmanager.high_water = {};
    BMtrace(BMTRACE_CONTEXTS, "BuffMgrRemoveRequirements: %s %p - count = %d\n",
            record ? "Removing context" : "FAILED TO REMOVE CONTEXT", context, BMcontextCount());
    int result = record ? BM_OK : BM_UNKNOWN_CONTEXT;
    BMtrace(BMTRACE_CONTEXTS, "BuffMgrRemoveRequirements: returning %d\n", result);
    return result;
}
