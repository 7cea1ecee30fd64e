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
constexpr std::uint32_t trace_bands = 0x40;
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

const char *trace_name(int buffer_class)
{
    return buffer_class == BMClassBand ? "band" : BuffMgrClassName(buffer_class);
}

int index_of(found_entry found)
{
    return static_cast<int>(found.entry - manager.pools[found.buffer_class].entries);
}

void print_entries(int buffer_class)
{
    int index = 0;
    for (const pool_entry &entry : manager.pools[buffer_class])
        BIOSprintf("    %2d: %s inUse:%d isNew:%d busy %d freeOnRel %d allocSize:%6d @ %p from "
                   "%s:%d\n",
                   ++index, BuffMgrClassName(buffer_class), entry.in_use, entry.is_new, entry.busy,
                   entry.free_on_release, entry.size, entry.buffer,
                   entry.file ? entry.file : "<none>", entry.line);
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
    entry = {};
}

bool allocate_buffer(PMspace *space, buffer_pool &pool, pool_entry &entry)
{
    const char *name = BuffMgrClassName(static_cast<int>(&pool - manager.pools));
    entry.buffer = PMallocate(space, pool.size, allocation_flags);
    if (!entry.buffer) {
        DBGprint(DBGBUFFERMANAGER, trace_pools, "BuffMgrAdjustAllocations: Buffer alloc failed!\n");
        return false;
    }
    entry.size = pool.size;
    entry.is_new = true;
    DBGprint(DBGBUFFERMANAGER, trace_pools,
             "BuffMgrAdjustAllocations: Allocated buffer %d class %s size %d @ %p\n",
             static_cast<int>(&entry - pool.entries), name, pool.size, entry.buffer);
    return true;
}

bool any_in_use(buffer_pool &pool)
{
    return std::any_of(pool.begin(), pool.end(), [](const auto &entry) { return entry.in_use; });
}

// Surplus buffers go, unless somebody holds one of the pool.
void reduce_pool(buffer_pool &pool)
{
    if (any_in_use(pool)) {
        pool.required.count = pool.count;
        return;
    }
    std::for_each(pool.entries + pool.required.count, pool.end(), free_buffer);
    pool.count = pool.required.count;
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
            if (result == BM_NO_MEMORY && entry.is_new)
                free_buffer(entry);
            entry.is_new = false;
        }
    if (result != BM_OK && (DBGmask(DBGBUFFERMANAGER) & trace_contexts)) {
        BuffMgrPrintDetail();
        BuffMgrPrintContexts();
    }
    return result;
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
    for (int c = BMClassBand; c < BMClassMax; ++c) {
        buffer_pool &pool = manager.pools[c];
        for (pool_entry &entry : pool) {
            if (entry.in_use)
                DBGprint(DBGBUFFERMANAGER, trace_faults,
                         "\a    WARNING: BuffMgrFreeBuffers(): %s buffer #%d (%d bytes by %s:%d) "
                         "at %p still in use!\n",
                         BuffMgrClassName(c), index_of({c, &entry}) + 1, entry.size, entry.file,
                         entry.line, entry.buffer);
            free_buffer(entry);
        }
        if (pool.entries)
            bitfieldFree(pool.entries);
    }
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
    if (DBGmask(DBGBUFFERMANAGER) & trace_contexts) {
        BIOSprintf("BuffMgrAddRequirements: New Requirements\n");
        BuffMgrPrintReqs(record->required, "");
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
        required.count -= std::min(required.count, requirements->count);
        if (required.count == 0)
            required = {};
    }
    BuffMgrcalcHighWater();
    return BuffMgrAdjustAllocations(space);
}

int BuffMgrRemoveRequirements(PMspace *, const void *context)
{
    context_record **link = find_context(context);
    context_record *record = *link;
    if (record) {
        *link = record->next;
        bitfieldFree(record);
    }
    if (!manager.contexts)
        manager.high_water = {};
    DBGprint(DBGBUFFERMANAGER, trace_contexts, "BuffMgrRemoveRequirements: %s %p\n",
             record ? "Removing context" : "FAILED TO REMOVE CONTEXT", context);
    return record ? BM_OK : BM_UNKNOWN_CONTEXT;
}

void *BuffMgrGetBuffer(int bufferClass, std::uint32_t size, const char *file, int line)
{
    DBGassert(bufferClass > BMClassNone && bufferClass < BMClassMax);
    file = PMsourceName(file);
    buffer_pool &pool = manager.pools[bufferClass];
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
        return nullptr;
    }
    entry->in_use = true;
    entry->file = file;
    entry->line = line;
    DBGprint(DBGBUFFERMANAGER, bufferClass == BMClassBand ? trace_bands : trace_buffers,
             "%s buffer #%d at %p assigned by %s:%d\n", trace_name(bufferClass),
             index_of({bufferClass, entry}), entry->buffer, file, line);
    return entry->buffer;
}

int BuffMgrReleaseBuffer(void *buffer, const char *file, int line)
{
    file = PMsourceName(file);
    found_entry found = find_entry(buffer);
    if (!found.entry)
        return BM_NOT_OURS;
    if (!found.entry->in_use) {
        DBGprint(DBGBUFFERMANAGER, trace_faults, "BuffMgrReleaseBuffer: %s #%d NOT held!\n",
                 BuffMgrClassName(found.buffer_class), index_of(found));
        return BM_NOT_FOUND;
    }
    found.entry->in_use = false;
    found.entry->releaser = file;
    found.entry->released_line = line;
    DBGprint(DBGBUFFERMANAGER, found.buffer_class == BMClassBand ? trace_bands : trace_buffers,
             "%s buffer #%d released by %s:%d\n", trace_name(found.buffer_class), index_of(found),
             file, line);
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
                      entry.releaser ? entry.releaser : "<none>", entry.released_line);
    return text;
}

void BuffMgrPrintContexts()
{
    int count = 0;
    for (const context_record *each = manager.contexts; each; each = each->next)
        ++count;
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
