#include "interpreter/output/buffers/buffer_manager.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <new>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/memory_space.h"
#include "interpreter/runtime/memory/source_name.h"

namespace {

constexpr std::uint32_t trace_life = 0x1;
constexpr std::uint32_t trace_buffers = 0x4;
constexpr std::uint32_t trace_memory = 0x8;
constexpr std::uint32_t trace_bands = 0x40;
constexpr std::uint32_t trace_busy = 0x80;
constexpr std::uint32_t trace_contexts = 0x100;
constexpr std::uint32_t trace_pools = 0x200;
constexpr std::uint32_t trace_faults = 0x80000000;

constexpr int allocation_flags = 2;

struct need {
    std::uint32_t count;
    std::uint32_t size;

    bool operator==(const need &) const = default;
};
using needs = std::array<need, BMClassMax>;

struct context_record {
    context_record *next;
    const void *context;
    needs required;
};

struct pool_entry {
    void *buffer;
    std::uint32_t size;
    bool in_use;
    bool is_new;           // since the pools are being adjusted
    bool free_on_release;  // too small by now
    bool busy;
    bool ever_used;
    const char *file;  // who took it last
    int line;
    const char *releaser;
    int released_line;
};

struct buffer_pool {
    pool_entry *entries;
    std::uint32_t count;
    std::uint32_t size;  // of each buffer
    need required;

    pool_entry *begin() { return entries; }
    pool_entry *end() { return entries + count; }
};

struct {
    context_record *contexts;
    int removals;
    needs high_water;  // of all contexts since there was none
    buffer_pool pools[BMClassMax];
} manager;

struct found_entry {
    int buffer_class;
    pool_entry *entry;  // null when the buffer is none of ours
};

found_entry find_entry(const void *buffer)
{
    for (int c = BMClassBand; buffer && c < BMClassMax; ++c)
        for (pool_entry &entry : manager.pools[c])
            if (entry.buffer == buffer)
                return {c, &entry};
    return {-1, nullptr};
}

const char *name_of(const buffer_pool &pool)
{
    return BuffMgrClassName(static_cast<int>(&pool - manager.pools));
}

const char *or_none(const char *file)
{
    return file ? file : "<none>";
}

int index_of(found_entry found)
{
    return static_cast<int>(found.entry - manager.pools[found.buffer_class].entries);
}

void print_entries(int buffer_class)
{
    int index = 0;
    for (const pool_entry &entry : manager.pools[buffer_class])
        BIOSprintf("    %2d: %s inUse:%d isNew:%d busy %d everUsed %d freeOnRel %d allocSize:%6d @ "
                   "%p from %s:%d\n",
                   ++index, BuffMgrClassName(buffer_class), entry.in_use, entry.is_new, entry.busy,
                   entry.ever_used, entry.free_on_release, entry.size, entry.buffer,
                   or_none(entry.file), entry.line);
}

// The interpreter has one task, whose number is 0.
void BuffMgrPrintClassDetail(const buffer_pool &pool, const char *file, int line)
{
    BIOSprintf("  BuffMgrPrintClassDetail called from %s:%d\n", file, line);
    for (std::uint32_t i = 0; i < pool.count; ++i) {
        const pool_entry &entry = pool.entries[i];
        BIOSprintf("    %2d: %s inUse:%d isNew:%d everUsed %d freeOnRel %d allocSize:%6d @ %p "
                   "alloc TID %d %s:%d free TID %d %s:%d\n",
                   i + 1, name_of(pool), entry.in_use, entry.is_new, entry.ever_used,
                   entry.free_on_release, entry.size, entry.buffer, 0, or_none(entry.file),
                   entry.line, 0, or_none(entry.releaser), entry.released_line);
    }
}

bool is_traced(std::uint32_t bit)
{
    return DBGmask(DBGBUFFERMANAGER) & bit;
}

int context_count()
{
    int count = 0;
    for (const context_record *each = manager.contexts; each; each = each->next)
        ++count;
    return count;
}

void BuffMgrPrintReqs(const needs &required, const char *prefix)
{
    std::uint32_t total = 0;
    for (int c = BMClassBand; c < BMClassMax; ++c) {
        auto [count, size] = required[c];
        if (count == 0)
            continue;
        BIOSprintf("%s%2d of type %-18s %6d bytes each, total %d\n", prefix, count,
                   BuffMgrClassName(c), size, count * size);
        total += count * size;
    }
    BIOSprintf("%sGrand total %u bytes ", prefix, total);
    if (total > 1500000)
        BIOSprintf("(%.1f MB)\n", total / 1048576.0);
    else
        BIOSprintf("(%u KB)\n", (total + 1023) / 1024);
}

context_record **find_context(const void *context)
{
    context_record **link = &manager.contexts;
    while (*link && (*link)->context != context)
        link = &(*link)->next;
    return link;
}

// The pools must hold what the most demanding page needs. They keep what they have until no page
// needs their class any more.
void BuffMgrcalcHighWater()
{
    for (const context_record *each = manager.contexts; each; each = each->next)
        for (int c = BMClassBand; c < BMClassMax; ++c) {
            need &high = manager.high_water[c];
            high.count = std::max(high.count, each->required[c].count);
            high.size = std::max(high.size, each->required[c].size);
        }
    for (int c = BMClassBand; c < BMClassMax; ++c) {
        need &required = manager.pools[c].required;
        need high = manager.high_water[c];
        required.count = high.count == 0 ? 0 : std::max(required.count, high.count);
        required.size = std::max(required.size, high.size);
    }
}

void free_buffer(pool_entry &entry)
{
    if (entry.buffer)
        bitfieldFree(entry.buffer);
    entry = {.ever_used = entry.ever_used};
}

bool allocate_buffer(PMspace *space, buffer_pool &pool, pool_entry &entry)
{
    entry.buffer = PMallocate(space, pool.size, allocation_flags);
    if (!entry.buffer) {
        DBGprint(DBGBUFFERMANAGER, trace_pools, "BuffMgrAdjustAllocations: Buffer alloc failed!\n");
        return false;
    }
    entry.size = pool.size;
    entry.is_new = true;
    DBGprint(DBGBUFFERMANAGER, trace_pools,
             "BuffMgrAdjustAllocations: Allocated buffer %d class %s size %d @ %p\n",
             static_cast<int>(&entry - pool.entries), name_of(pool), pool.size, entry.buffer);
    return true;
}

bool any_in_use(buffer_pool &pool)
{
    return std::any_of(pool.begin(), pool.end(), [](const auto &entry) { return entry.in_use; });
}

// Surplus buffers go, unless somebody holds one of the pool.
void reduce_pool(buffer_pool &pool)
{
    DBGprint(DBGBUFFERMANAGER, trace_pools,
             "BuffMgrAdjustAllocations: reducing pool Count for %s\n   reducing from %d entries to "
             "%d, pool @ %p\n",
             name_of(pool), pool.count, pool.required.count, pool.entries);
    if (any_in_use(pool)) {
        DBGprint(DBGBUFFERMANAGER, trace_pools,
                 "BuffMgrAdjustAllocations: aborting pool reduction for %s\n\t\tBANDS IN USE!\n",
                 name_of(pool));
        pool.required.count = pool.count;
        return;
    }
    while (pool.count > pool.required.count) {
        --pool.count;
        DBGprint(DBGBUFFERMANAGER, trace_pools, "   Freeing Pool index %d\n", pool.count);
        free_buffer(pool.entries[pool.count]);
    }
    if (pool.count == 0) {
        bitfieldFree(pool.entries);
        pool = {};
    }
}

// Small buffers go at once, or when their holders release them.
int enlarge_buffers(buffer_pool &pool)
{
    int result = BM_OK;
    pool.size = pool.required.size;
    for (pool_entry &entry : pool) {
        if (!entry.in_use) {
            free_buffer(entry);
        } else {
            DBGprint(DBGBUFFERMANAGER, trace_pools,
                     "BuffMgrAdjustAllocations: Size adjustment request with band in use\n   "
                     "bandSize %d, band size required %d\n",
                     entry.size, pool.size);
            entry.free_on_release = true;
            result = BM_IN_USE;
        }
    }
    return result;
}

int grow_pool(PMspace *space, buffer_pool &pool)
{
    void *entries = PMreallocate(space, pool.entries, pool.required.count * sizeof(pool_entry),
                                 allocation_flags);
    if (!entries) {
        DBGprint(DBGBUFFERMANAGER, trace_pools, "BuffMgrAdjustAllocations: Pool realloc failed!\n");
        return BM_NO_MEMORY;
    }
    pool.entries = static_cast<pool_entry *>(entries);
    std::fill(pool.end(), pool.entries + pool.required.count, pool_entry{});
    pool.count = pool.required.count;
    DBGprint(DBGBUFFERMANAGER, trace_pools,
             "BuffMgrAdjustAllocations: Allocated %d pool entries for %s @ %p\n", pool.count,
             name_of(pool), entries);
    return BM_OK;
}

int adjust_pool(PMspace *space, buffer_pool &pool)
{
    for (pool_entry &entry : pool)
        if (!entry.in_use && entry.free_on_release)
            free_buffer(entry);
    if (pool.required.count < pool.count)
        reduce_pool(pool);
    int result = BM_OK;
    if (pool.size < pool.required.size)
        result = enlarge_buffers(pool);
    if (pool.required.count > pool.count && grow_pool(space, pool) != BM_OK)
        return BM_NO_MEMORY;
    for (pool_entry &entry : pool)
        if (!entry.buffer && !allocate_buffer(space, pool, entry))
            return BM_NO_MEMORY;
    return result;
}

// When memory runs out, the buffers that were made for this adjustment go again.
int BuffMgrAdjustAllocations(PMspace *space)
{
    int result = BM_OK;
    for (buffer_pool &pool : manager.pools) {
        int pool_result = adjust_pool(space, pool);
        result = pool_result == BM_OK ? result : pool_result;
        if (result == BM_NO_MEMORY)
            break;
    }
    for (buffer_pool &pool : manager.pools)
        for (pool_entry &entry : pool) {
            if (result == BM_NO_MEMORY && entry.is_new) {
                DBGprint(DBGBUFFERMANAGER, trace_memory,
                         "alloc_failure_cleanup: Freeing band buffer class %s at %p\n",
                         name_of(pool), entry.buffer);
                free_buffer(entry);
            }
            entry.is_new = false;
        }
    if (result != BM_OK && is_traced(trace_contexts)) {
        BIOSprintf("Allocation Failure Cleanup\n");
        BuffMgrPrintDetail();
        BuffMgrPrintContexts();
    }
    return result;
}

void free_pool(buffer_pool &pool)
{
    const char *name = name_of(pool);
    for (pool_entry &entry : pool) {
        int index = static_cast<int>(&entry - pool.entries);
        if (entry.in_use)
            DBGprint(DBGBUFFERMANAGER, trace_faults,
                     "\a    WARNING: BuffMgrFreeBuffers(): %s buffer #%d (%d bytes by %s:%d) "
                     "at %p still in use!\n",
                     name, index + 1, entry.size, entry.file, entry.line, entry.buffer);
        if (entry.busy && is_traced(trace_busy)) {
            BIOSprintf("\a    WARNING: BuffMgrFreeBuffers(): band buffer #%d still busy!\n",
                       index + 1);
            BIOSprintf("pool index %d type %s\n", index, name);
        }
        DBGprint(DBGBUFFERMANAGER, trace_memory,
                 "    Freeing band buffer class %s at %p freed by %s line %d\n", name, entry.buffer,
                 entry.releaser ? entry.releaser : "-none-", entry.released_line);
        free_buffer(entry);
    }
    if (pool.entries) {
        DBGprint(DBGBUFFERMANAGER, trace_memory, "Freeing band pool Class %s at %p\n", name,
                 pool.entries);
        bitfieldFree(pool.entries);
    }
}

}  // namespace

void BuffMgrFreeRequirementList(BMrequirementRecord *requirements)
{
    while (requirements) {
        BMrequirementRecord *next = requirements->next;
        bitfieldFree(requirements);
        requirements = next;
    }
}

void BuffMgrProlog()
{
    DBGprint(DBGBUFFERMANAGER, trace_life, "BuffMgrProlog\n");
    manager = {};
}

void BuffMgrCleanup()
{
    DBGprint(DBGBUFFERMANAGER, trace_life, "BuffMgrCleanup: ENTERED\n");
    if (!manager.contexts)
        return;
    BIOSprintf("BuffMgrCleanup: Suspected context leak!\n");
    BuffMgrPrintContexts();
}

void BuffMgrEpilog()
{
    DBGprint(DBGBUFFERMANAGER, trace_life, "BuffMgrEpilog\n");
    if (manager.contexts) {
        BIOSprintf("BuffMgrEpilog: context leak!\n");
        BuffMgrPrintContexts();
    }
    while (manager.contexts)
        BuffMgrRemoveRequirements(&PMGlobalSpace, manager.contexts->context);
    DBGprint(DBGBUFFERMANAGER, trace_life, "BuffMgrFreeBuffers: ENTERED\n");
    std::ranges::for_each(manager.pools, free_pool);
    manager = {};
}

int BuffMgrAddRequirements(PMspace *space, const void *context,
                           const BMrequirementRecord *requirements)
{
    DBGassert(space && context && requirements);
    context_record *record = *find_context(context);
    if (!record) {
        void *memory = PMallocate(space, sizeof *record, allocation_flags);
        if (!memory)
            return BM_NO_MEMORY;
        record = new (memory) context_record{manager.contexts, context, {}};
        manager.contexts = record;
    }
    for (; requirements; requirements = requirements->next) {
        DBGassert(requirements->bufferClass < BMClassMax);
        need &required = record->required[requirements->bufferClass];
        required.count += requirements->count;
        required.size = std::max(required.size, requirements->size);
    }
    if (is_traced(trace_contexts)) {
        BIOSprintf("BuffMgrAddRequirements: New Requirements\n");
        BuffMgrPrintReqs(record->required, "");
        BIOSprintf("BuffMgrAddRequirements: Adding context %p, count = %d\n", context,
                   context_count());
    }
    BuffMgrcalcHighWater();
    return BuffMgrAdjustAllocations(space);
}

int BuffMgrSubtractRequirements(PMspace *space, const void *context,
                                const BMrequirementRecord *requirements)
{
    DBGassert(space && context && requirements);
    context_record *record = *find_context(context);
    if (!record) {
        BIOSprintf("BuffMgrSubtractRequirements: requested context %p not found.\n", context);
        return BM_NOT_FOUND;
    }
    for (; requirements; requirements = requirements->next) {
        DBGassert(requirements->bufferClass < BMClassMax);
        need &required = record->required[requirements->bufferClass];
        if (requirements->count > required.count)
            BIOSprintf("BuffMgrMergeRequirements: Sub operation results in negative count\n");
        required.count -= std::min(required.count, requirements->count);
        if (required.count == 0)
            required = {};
    }
    BuffMgrcalcHighWater();
    return BuffMgrAdjustAllocations(space);
}

int BuffMgrRemoveRequirements(PMspace *, const void *context)
{
    ++manager.removals;
    DBGprint(DBGBUFFERMANAGER, trace_contexts, "BuffMgrRemoveRequirements: called %d\n",
             manager.removals);
    context_record **link = find_context(context);
    context_record *record = *link;
    if (record) {
        DBGprint(DBGBUFFERMANAGER, trace_contexts,
                 "BuffMgrRemoveRequirements: Freed requirements for %p from %p\n", context, record);
        *link = record->next;
        bitfieldFree(record);
    }
    if (!manager.contexts)
        manager.high_water = {};
    DBGprint(DBGBUFFERMANAGER, trace_contexts, "BuffMgrRemoveRequirements: %s %p - count = %d\n",
             record ? "Removing context" : "FAILED TO REMOVE CONTEXT", context, context_count());
    int result = record ? BM_OK : BM_UNKNOWN_CONTEXT;
    DBGprint(DBGBUFFERMANAGER, trace_contexts, "BuffMgrRemoveRequirements: returning %d\n", result);
    return result;
}

void *BuffMgrGetBuffer(int bufferClass, std::uint32_t size, const char *file, int line)
{
    DBGassert(bufferClass > BMClassNone && bufferClass < BMClassMax);
    file = PMsourceName(file);
    buffer_pool &pool = manager.pools[bufferClass];
    DBGprint(DBGBUFFERMANAGER, trace_buffers, "BuffMgrGetBuffer: Class %s, Size %u from %s:%d\n",
             name_of(pool), size, file, line);
    if (!pool.entries)
        DBGprint(DBGBUFFERMANAGER, trace_contexts, "BuffMgrGetBuffer: Unitialized pool, class %s\n",
                 name_of(pool));
    if (size > pool.size) {
        DBGprint(DBGBUFFERMANAGER, trace_buffers,
                 "BuffMgrGetBuffer: Class '%s' bad size %d, max of %d.\n",
                 BuffMgrClassName(bufferClass), size, pool.size);
        return nullptr;
    }
    pool_entry *entry = std::find_if(pool.begin(), pool.end(), [size](const pool_entry &each) {
        return !each.in_use && each.buffer && !each.free_on_release && each.size >= size;
    });
    if (entry == pool.end()) {
        DBGprint(DBGBUFFERMANAGER, trace_buffers, "BuffMgrGetBuffer(%s:%d) failed to get %s\n",
                 file, line, BuffMgrClassName(bufferClass));
        if (is_traced(trace_faults)) {
            BuffMgrPrintContexts();
            BuffMgrPrintClassDetail(pool, "unprotected_BuffMgrGetBuffer", __LINE__);
        }
        return nullptr;
    }
    entry->in_use = entry->ever_used = true;
    entry->file = file;
    entry->line = line;
    if (bufferClass == BMClassBand)
        DBGprint(DBGBUFFERMANAGER, trace_bands, "band buffer #%d at %p assigned by %s:%d\n",
                 index_of({bufferClass, entry}), entry->buffer, file, line);
    else
        DBGprint(DBGBUFFERMANAGER, trace_buffers, "BuffMgrGetBuffer: Returning %p\n",
                 entry->buffer);
    return entry->buffer;
}

int BuffMgrReleaseBuffer(void *buffer, const char *file, int line)
{
    file = PMsourceName(file);
    DBGprint(DBGBUFFERMANAGER, trace_buffers, "BuffMgrReleaseBuffer: %p from %s:%d\n", buffer, file,
             line);
    found_entry found = find_entry(buffer);
    if (!found.entry) {
        DBGprint(DBGBUFFERMANAGER, trace_buffers, "\t(not one of ours)\n");
        return BM_NOT_OURS;
    }
    if (!found.entry->in_use) {
        DBGprint(DBGBUFFERMANAGER, trace_faults, "BuffMgrReleaseBuffer: %s #%d NOT held!\n",
                 BuffMgrClassName(found.buffer_class), index_of(found));
        if (is_traced(trace_faults))
            BuffMgrPrintClassDetail(manager.pools[found.buffer_class], file, line);
        return BM_NOT_FOUND;
    }
    found.entry->in_use = false;
    found.entry->releaser = file;
    found.entry->released_line = line;
    if (found.buffer_class == BMClassBand)
        DBGprint(DBGBUFFERMANAGER, trace_bands, "band buffer #%d released by %s:%d\n",
                 index_of(found), file, line);
    else
        DBGprint(DBGBUFFERMANAGER, trace_buffers, "BuffMgrReleaseBuffer: releasing %s #%d\n",
                 BuffMgrClassName(found.buffer_class), index_of(found));
    return BM_OK;
}

int BuffMgrTestBusy(const void *buffer)
{
    pool_entry *entry = find_entry(buffer).entry;
    if (!entry)
        DBGprint(DBGBUFFERMANAGER, trace_faults, "BuffMgrTestBusy(%p): INVALID ADDRESS!\n", buffer);
    return entry && entry->busy;
}

void BuffMgrSetBusy(const void *buffer, int busy)
{
    if (pool_entry *entry = find_entry(buffer).entry)
        entry->busy = busy != 0;
    else
        DBGprint(DBGBUFFERMANAGER, trace_faults, "BuffMgrSetBusy(%p, %c): INVALID ADDRESS!\n",
                 buffer, busy ? 'T' : 'F');
}

int BuffMgrGetClass(const void *buffer)
{
    return find_entry(buffer).buffer_class;
}

std::uint32_t BuffMgrGetSize(const void *buffer)
{
    const pool_entry *entry = find_entry(buffer).entry;
    return entry ? entry->size : 0;
}

const char *BuffMgrClassName(int bufferClass)
{
    static constexpr const char *names[] = {
        "BMClassNone",     "BMClassBand",   "BMClassCompress", "BMClassDecompress",
        "BMClassMask",     "BMClassTemp",   "BMClassContext",  "BMClassAlpha",
        "BMClassBlend",    "BMClassScreen", "BMClassScanline", "BMClassRLE",
        "BMClassTag",      "BMClassRBand",  "BMClassRMask",    "BMClassRDecompress",
        "BMClassRContext", "BMClassRTag",   "BMClassMax"};
    return bufferClass >= 0 && bufferClass <= BMClassMax ? names[bufferClass] : "unknown BM class";
}

const char *BuffMgrDescribeBuffer(const void *buffer)
{
    static char text[100];
    found_entry found = find_entry(buffer);
    if (!buffer)
        return "no buffer";
    if (!found.entry) {
        std::snprintf(text, sizeof text, "unknown buffer at %p", buffer);
        return text;
    }
    const pool_entry &entry = *found.entry;
    const char *name = BuffMgrClassName(found.buffer_class);
    int number = index_of(found) + 1;
    if (entry.in_use)
        std::snprintf(text, sizeof text, "%s buffer #%d (%s:%d)", name, number, entry.file,
                      entry.line);
    else
        std::snprintf(text, sizeof text, "%s buffer #%d - FREED by %s:%d", name, number,
                      or_none(entry.releaser), entry.released_line);
    return text;
}

void BuffMgrPrintContexts()
{
    int count = context_count();
    if (count == 0)
        BIOSprintf("No registered buffer contexts.\n");
    else if (count == 1)
        BIOSprintf("One registered buffer context:\n");
    else
        BIOSprintf("%d registered buffer contexts:\n", count);
    const context_record *previous = nullptr;
    int number = 0;
    for (const context_record *each = manager.contexts; each; previous = each, each = each->next) {
        BIOSprintf("Registered Context %d at %p", ++number, each->context);
        if (previous && previous->required == each->required) {
            BIOSprintf(": ditto\n");
            continue;
        }
        BIOSprintf("\n");
        BuffMgrPrintReqs(each->required, "   ");
    }
}

void BuffMgrPrintClassBuffers(int bufferClass)
{
    if (bufferClass <= BMClassNone || bufferClass >= BMClassMax) {
        BIOSprintf("illegal buffer type %d\n", bufferClass);
        return;
    }
    const char *name = BuffMgrClassName(bufferClass);
    if (manager.pools[bufferClass].count == 0)
        BIOSprintf("no %s buffers allocated\n", name);
    int number = 0;
    for (const pool_entry &entry : manager.pools[bufferClass]) {
        BIOSprintf("%s buffer %d ", name, ++number);
        if (entry.in_use)
            BIOSprintf("owned by %s:%d\n", entry.file, entry.line);
        else
            BIOSprintf("%s\n", entry.buffer ? "free" : "failed");
    }
}

void BuffMgrPrintDetail(const char *file, int line)
{
    std::uint32_t total = 0;
    BIOSprintf("  BuffMgrPrintDetail called from %s:%d\n", PMsourceName(file), line);
    for (int c = BMClassBand; c < BMClassMax; ++c) {
        print_entries(c);
        for (const pool_entry &entry : manager.pools[c])
            total += entry.size;
    }
    BIOSprintf("    Total size %d bytes (%.2fMB)\n", total, total / 1048576.0);
}
