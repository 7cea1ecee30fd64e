// pools.h: the inside of the buffer manager, for its own sources.
#pragma once

#include <array>

#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/runtime/debug/dbg.h"

struct BMneed {
    std::uint32_t count;
    std::uint32_t size;  // of each buffer

    bool operator==(const BMneed &) const = default;
};

using BMneeds = std::array<BMneed, BMClassMax>;  // by BMclass

// A page, with what it has asked for.
struct BMcontextRecord {
    BMcontextRecord *next;
    const void *context;
    BMneeds required;
};

struct BMpoolEntry {
    void *buffer;
    std::uint32_t size;
    bool in_use;
    bool is_new;           // allocated by the adjustment that is running
    bool free_on_release;  // too small by now: the next adjustment after its release frees it
    bool busy;             // hardware or a driver is still at work on it
    bool ever_used;
    const char *file;  // who took it last
    int line;
    const char *releaser;  // who released it last
    int released_line;
};

// The buffers of one class.
struct BMpool {
    BMpoolEntry *entries;
    std::uint32_t count;
    std::uint32_t size;  // of each buffer, unless it is too small by now
    BMneed required;     // what the next adjustment makes of count and size

    BMpoolEntry *begin() const { return entries; }
    BMpoolEntry *end() const { return entries + count; }
    const char *name() const;
};

struct BMstate {
    BMcontextRecord *contexts;
    int removals;        // of contexts, for traces
    BMneeds high_water;  // the most that a page has asked for, since there were no pages
    BMpool pools[BMClassMax];
};

extern BMstate BMmanager;

struct BMfoundEntry {
    int buffer_class;    // a BMclass, or -1
    BMpoolEntry *entry;  // null when the buffer is none of ours

    // In traces: from 1 in each class.
    int number() const
    {
        return static_cast<int>(entry - BMmanager.pools[buffer_class].entries) + 1;
    }
};

BMfoundEntry BMfindEntry(const void *buffer);
void BMfreeBuffer(BMpoolEntry &entry);  // the entry stays, empty
int BMcontextCount();

void BuffMgrPrintClassDetail(const BMpool &pool, const char *file, int line);
void BuffMgrPrintReqs(const BMneeds &required, const char *prefix);

inline bool BMtracing(std::uint32_t levels)
{
    return (DBGmask(DBGBUFFERMANAGER) & levels) != 0;
}

#define BMtrace(levels, ...) DBGprint(DBGBUFFERMANAGER, levels, __VA_ARGS__)
