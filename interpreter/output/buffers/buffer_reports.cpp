// The buffer manager's names and its listings on the console.

#include <cstdio>

#include "interpreter/output/buffers/pools.h"
#include "interpreter/runtime/memory/source_name.h"

namespace {

constexpr double megabyte = 1048576;
// A total of 2000000 is shown as 1.9 MB, one of 1400000 in KB.
constexpr std::uint32_t megabytes_above = 1500000;  // bytes: smaller totals are shown in KB
constexpr int only_task = 0;                        // the number of the interpreter's one task

const char *or_none(const char *file)
{
    return file ? file : "<none>";
}

// Unlike BuffMgrPrintClassDetail(), this shows the busy mark, and who took a buffer but not who
// released it.
void print_entries(int buffer_class)
{
    int index = 0;
    for (const BMpoolEntry &entry : BMmanager.pools[buffer_class])
        BIOSprintf("    %2d: %s inUse:%d isNew:%d busy %d everUsed %d freeOnRel %d allocSize:%6d @ "
                   "%p from %s:%d\n",
                   ++index, BuffMgrClassName(buffer_class), entry.in_use, entry.is_new, entry.busy,
                   entry.ever_used, entry.free_on_release, entry.size, entry.buffer,
                   or_none(entry.file), entry.line);
}

}  // namespace

const char *BMpool::name() const
{
    // The distance from the start of the array is the class number, so this works just for pools
    // inside BMmanager.
    return BuffMgrClassName(static_cast<int>(this - BMmanager.pools));
}

// The place to print comes from the caller, because some callers pass on where their own caller
// stands instead of their own position.
void BuffMgrPrintClassDetail(const BMpool &pool, const char *file, int line)
{
    BIOSprintf("  BuffMgrPrintClassDetail called from %s:%d\n", file, line);
    for (std::uint32_t i = 0; i < pool.count; ++i) {
        const BMpoolEntry &entry = pool.entries[i];
        BIOSprintf("    %2d: %s inUse:%d isNew:%d everUsed %d freeOnRel %d allocSize:%6d @ %p "
                   "alloc TID %d %s:%d free TID %d %s:%d\n",
                   i + 1, pool.name(), entry.in_use, entry.is_new, entry.ever_used,
                   entry.free_on_release, entry.size, entry.buffer, only_task, or_none(entry.file),
                   entry.line, only_task, or_none(entry.releaser), entry.released_line);
    }
}

void BuffMgrPrintReqs(const BMneeds &required, const char *prefix)
{
    std::uint32_t total = 0;
    for (int c = BMClassBand; c < BMClassMax; ++c) {
        auto [count, size] = required[c];
        // Classes that the page doesn't need are left out, so a page without needs shows just a
        // total of 0.
        if (count == 0)
            continue;
        BIOSprintf("%s%2d of type %-18s %6d bytes each, total %d\n", prefix, count,
                   BuffMgrClassName(c), size, count * size);
        total += count * size;
    }
    BIOSprintf("%sGrand total %u bytes ", prefix, total);
    // Kilobytes are rounded up: 3 bands of 40000 and a mask of 100 make 120100 bytes, and (120100
    // + 1023) / 1024 gives 118 KB.
    if (total > megabytes_above)
        BIOSprintf("(%.1f MB)\n", total / megabyte);
    else
        BIOSprintf("(%u KB)\n", (total + 1023) / 1024);
}

const char *BuffMgrClassName(int bufferClass)
{
    // Indexed by the value of BMclass, so the names must stay in the order of that enum; a new
    // class needs its name at the same place.
    static constexpr const char *names[] = {
        "BMClassNone",     "BMClassBand",   "BMClassCompress", "BMClassDecompress",
        "BMClassMask",     "BMClassTemp",   "BMClassContext",  "BMClassAlpha",
        "BMClassBlend",    "BMClassScreen", "BMClassScanline", "BMClassRLE",
        "BMClassTag",      "BMClassRBand",  "BMClassRMask",    "BMClassRDecompress",
        "BMClassRContext", "BMClassRTag",   "BMClassMax"};
    // BMClassMax has a name too. The -1 that BMfindEntry() gives for an unknown buffer ends up as
    // the unknown class.
    return bufferClass >= 0 && bufferClass <= BMClassMax ? names[bufferClass] : "unknown BM class";
}

const char *BuffMgrDescribeBuffer(const void *buffer)
{
    // Shared by all calls, so two descriptions in one print statement would both show the same
    // text. Longer texts are cut to fit.
    static char text[100];
    BMfoundEntry found = BMfindEntry(buffer);
    if (!buffer)
        return "no buffer";
    if (!found.entry) {
        std::snprintf(text, sizeof text, "unknown buffer at %p", buffer);
        return text;
    }
    const BMpoolEntry &entry = *found.entry;
    const char *name = BuffMgrClassName(found.buffer_class);
    int number = found.number();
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
    int count = BMcontextCount();
    if (count == 0)
        BIOSprintf("No registered buffer contexts.\n");
    else if (count == 1)
        BIOSprintf("One registered buffer context:\n");
    else
        BIOSprintf("%d registered buffer contexts:\n", count);
    // New pages are put at the head of the list, so the newest is listed first. A page is compared
    // with the one listed just before it: needs in the order A, A, B, A print as A, ditto, B, A.
    const BMcontextRecord *previous = nullptr;
    int number = 0;
    for (const BMcontextRecord *each = BMmanager.contexts; each;
         previous = each, each = each->next) {
        BIOSprintf("Registered Context %d at %p", ++number, each->context);
        if (previous && previous->required == each->required) {
            BIOSprintf(": ditto\n");
            // The loop header still moves `previous` on, so a whole row of equal pages is
            // shortened.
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
    if (BMmanager.pools[bufferClass].count == 0)
        BIOSprintf("no %s buffers allocated\n", name);
    int number = 0;
    for (const BMpoolEntry &entry : BMmanager.pools[bufferClass]) {
        BIOSprintf("%s buffer %d ", name, ++number);
        if (entry.in_use)
            BIOSprintf("owned by %s:%d\n", entry.file, entry.line);
        else
            BIOSprintf("%s\n", entry.buffer ? "free" : "failed");
    }
}

// By default the file and line are those of the call, as the default arguments are evaluated
// there.
void BuffMgrPrintDetail(const char *file, int line)
{
    std::uint32_t total = 0;
    BIOSprintf("  BuffMgrPrintDetail called from %s:%d\n", PMsourceName(file), line);
    for (int c = BMClassBand; c < BMClassMax; ++c) {
        print_entries(c);
        for (const BMpoolEntry &entry : BMmanager.pools[c])
            total += entry.size;
    }
    BIOSprintf("    Total size %d bytes (%.2fMB)\n", total, total / megabyte);
}
