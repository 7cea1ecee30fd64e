/*
 * Hands out rendering buffers from one pool per class, takes them back, and sets up and tears down
 * the state they share. That state is BMmanager: BuffMgrProlog() empties it,
 * BuffMgrAddRequirements() fills its pools, and BuffMgrEpilog() frees them. Taking a buffer marks
 * a pool entry and releasing it clears the mark, so neither changes how much memory is allocated.
 * The calls that are given a buffer address find its entry through BMfindEntry().
 */
#include "interpreter/output/buffers/buffer_manager.h"

#include <algorithm>

#include "interpreter/output/buffers/pools.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/memory_space.h"
#include "interpreter/runtime/memory/source_name.h"

// A pool's place in the pools array is its class, and BMpool::name() works it out from the
// address. Pools are therefore passed by reference; a copy would have no valid name.
BMstate BMmanager;

namespace {

// Buffers that are still held are reported and then freed like the others. The pool itself keeps
// its old table pointer, so the caller has to clear it afterwards.
void free_pool(BMpool &pool)
{
    const char *name = pool.name();
    for (BMpoolEntry &entry : pool) {
        int index = static_cast<int>(&entry - pool.entries);
        if (entry.in_use)
            BMtrace(BMTRACE_FAULTS,
                    "\a    WARNING: BuffMgrFreeBuffers(): %s buffer #%d (%d bytes by %s:%d) "
                    "at %p still in use!\n",
                    name, index + 1, entry.size, entry.file, entry.line, entry.buffer);
        if (entry.busy && BMtracing(BMTRACE_BUSY)) {
            BIOSprintf("\a    WARNING: BuffMgrFreeBuffers(): band buffer #%d still busy!\n",
                       index + 1);
            BIOSprintf("pool index %d type %s\n", index, name);
        }
        // This trace has to come before BMfreeBuffer(), which clears the address and the releaser.
        BMtrace(BMTRACE_MEMORY, "    Freeing band buffer class %s at %p freed by %s line %d\n",
                name, entry.buffer, entry.releaser ? entry.releaser : "-none-",
                entry.released_line);
        BMfreeBuffer(entry);
    }
    if (pool.entries) {
        BMtrace(BMTRACE_MEMORY, "Freeing band pool Class %s at %p\n", name, pool.entries);
        bitfieldFree(pool.entries);
    }
}

}  // namespace

// Searches the pools one after another for a buffer that starts exactly at this address; a pointer
// into the middle of one is not found. Null is refused first, because entries without memory hold
// a null buffer and would match it.
BMfoundEntry BMfindEntry(const void *buffer)
{
    for (int c = BMClassBand; buffer && c < BMClassMax; ++c)
        for (BMpoolEntry &entry : BMmanager.pools[c])
            if (entry.buffer == buffer)
                return {c, &entry};
    return {-1, nullptr};
}

void BMfreeBuffer(BMpoolEntry &entry)
{
    if (entry.buffer)
        bitfieldFree(entry.buffer);
    // Everything but ever_used goes back to its default. The null buffer tells adjust_pool() to
    // allocate a new one for this entry.
    entry = {.ever_used = entry.ever_used};
}

void BuffMgrProlog()
{
    BMtrace(BMTRACE_LIFE, "BuffMgrProlog\n");
    // This frees nothing, so it must not run while pools or contexts exist.
    BMmanager = {};
}

void BuffMgrCleanup()
{
    BMtrace(BMTRACE_LIFE, "BuffMgrCleanup: ENTERED\n");
    if (!BMmanager.contexts)
        return;
    BIOSprintf("BuffMgrCleanup: Suspected context leak!\n");
    BuffMgrPrintContexts();
}

void BuffMgrEpilog()
{
    BMtrace(BMTRACE_LIFE, "BuffMgrEpilog\n");
    if (BMmanager.contexts) {
        BIOSprintf("BuffMgrEpilog: context leak!\n");
        BuffMgrPrintContexts();
    }
    // Each call unlinks the record at the head of the list, so the loop ends when the list is
    // empty.
    while (BMmanager.contexts)
        BuffMgrRemoveRequirements(&PMGlobalSpace, BMmanager.contexts->context);
    BMtrace(BMTRACE_LIFE, "BuffMgrFreeBuffers: ENTERED\n");
    std::ranges::for_each(BMmanager.pools, free_pool);
    // free_pool() left pointers to freed tables behind, which a later search would follow.
    BMmanager = {};
}

void *BuffMgrGetBuffer(int bufferClass, std::uint32_t size, const char *file, int line)
{
    DBGassert(bufferClass > BMClassNone && bufferClass < BMClassMax);
    file = PMsourceName(file);
    BMpool &pool = BMmanager.pools[bufferClass];
    BMtrace(BMTRACE_BUFFERS, "BuffMgrGetBuffer: Class %s, Size %u from %s:%d\n", pool.name(), size,
            file, line);
    if (!pool.entries)
        BMtrace(BMTRACE_CONTEXTS, "BuffMgrGetBuffer: Unitialized pool, class %s\n", pool.name());
    // A pool that was never filled has size 0, so it refuses any request above 0 here. With a pool
    // size of 40000, a request for 40001 gets null.
    if (size > pool.size) {
        BMtrace(BMTRACE_BUFFERS, "BuffMgrGetBuffer: Class '%s' bad size %d, max of %d.\n",
                BuffMgrClassName(bufferClass), size, pool.size);
        return nullptr;
    }
    // The first entry that fits is taken. Entries marked free_on_release are too small for the
    // pool by now and wait to be replaced, and entries without a buffer are left from a failed
    // allocation.
    BMpoolEntry *entry = std::find_if(pool.begin(), pool.end(), [size](const BMpoolEntry &each) {
        return !each.in_use && each.buffer && !each.free_on_release && each.size >= size;
    });
    if (entry == pool.end()) {
        BMtrace(BMTRACE_BUFFERS, "BuffMgrGetBuffer(%s:%d) failed to get %s\n", file, line,
                BuffMgrClassName(bufferClass));
        if (BMtracing(BMTRACE_FAULTS)) {
            BuffMgrPrintContexts();
            BuffMgrPrintClassDetail(pool, "unprotected_BuffMgrGetBuffer", __LINE__);
        }
        return nullptr;
    }
    entry->in_use = entry->ever_used = true;
    entry->file = file;
    entry->line = line;
    if (bufferClass == BMClassBand)
        BMtrace(BMTRACE_BANDS, "band buffer #%d at %p assigned by %s:%d\n",
                BMfoundEntry{bufferClass, entry}.number(), entry->buffer, file, line);
    else
        BMtrace(BMTRACE_BUFFERS, "BuffMgrGetBuffer: Returning %p\n", entry->buffer);
    return entry->buffer;
}

// The memory stays with the pool, even if the entry is marked free_on_release; the next
// adjust_pool() frees such a buffer. The busy mark is left as it is.
int BuffMgrReleaseBuffer(void *buffer, const char *file, int line)
{
    file = PMsourceName(file);
    BMtrace(BMTRACE_BUFFERS, "BuffMgrReleaseBuffer: %p from %s:%d\n", buffer, file, line);
    BMfoundEntry found = BMfindEntry(buffer);
    if (!found.entry) {
        BMtrace(BMTRACE_BUFFERS, "\t(not one of ours)\n");
        return BM_NOT_OURS;
    }
    if (!found.entry->in_use) {
        BMtrace(BMTRACE_FAULTS, "BuffMgrReleaseBuffer: %s #%d NOT held!\n",
                BuffMgrClassName(found.buffer_class), found.number());
        if (BMtracing(BMTRACE_FAULTS))
            BuffMgrPrintClassDetail(BMmanager.pools[found.buffer_class], file, line);
        return BM_NOT_FOUND;
    }
    // The file and line of the last taker stay in the entry, next to those of the releaser, so
    // listings can show both.
    found.entry->in_use = false;
    found.entry->releaser = file;
    found.entry->released_line = line;
    if (found.buffer_class == BMClassBand)
        BMtrace(BMTRACE_BANDS, "band buffer #%d released by %s:%d\n", found.number(), file, line);
    else
        BMtrace(BMTRACE_BUFFERS, "BuffMgrReleaseBuffer: releasing %s #%d\n",
                BuffMgrClassName(found.buffer_class), found.number());
    return BM_OK;
}

int BuffMgrTestBusy(const void *buffer)
{
    BMpoolEntry *entry = BMfindEntry(buffer).entry;
    if (!entry)
        BMtrace(BMTRACE_FAULTS, "BuffMgrTestBusy(%p): INVALID ADDRESS!\n", buffer);
    // An unknown address counts as not busy.
    return entry && entry->busy;
}

void BuffMgrSetBusy(const void *buffer, int busy)
{
    if (BMpoolEntry *entry = BMfindEntry(buffer).entry)
        entry->busy = busy != 0;
    else
        BMtrace(BMTRACE_FAULTS, "BuffMgrSetBusy(%p, %c): INVALID ADDRESS!\n", buffer,
                busy ? 'T' : 'F');
}

int BuffMgrGetClass(const void *buffer)
{
    return BMfindEntry(buffer).buffer_class;
}

std::uint32_t BuffMgrGetSize(const void *buffer)
{
    const BMpoolEntry *entry = BMfindEntry(buffer).entry;
    // This is the allocated size, which may be more than was asked for: a request for 10 bytes can
    // return a buffer of 1000.
    return entry ? entry->size : 0;
}
