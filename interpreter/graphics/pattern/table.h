// table.h: the growing array behind every table of patterns and dither matrices.
//
// An entry is free when its `inUse()` is false, and is reset to `Entry{}`. Entries may own memory,
// but must not point into themselves: the array is moved byte by byte.
#pragma once

#include <algorithm>
#include <memory>
#include <span>

#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/runtime/debug/dbg.h"

// Any allocation may run the reclaimers, which free entries and move tables. While a PDItablesBusy
// exists they leave all tables alone, so references to entries stay valid until a table grows.
class PDItablesBusy {
public:
    PDItablesBusy() { ++holders; }
    PDItablesBusy(const PDItablesBusy &) = delete;
    ~PDItablesBusy() { --holders; }

    static bool now() { return holders > 0; }

private:
    static inline int holders = 0;
};

// Sizes are in entries. The usual limit keeps every index below PDI1_NO_ENTRY.
template <class Entry, int initialSize, int growthStep, int limit = UDFP_TOP>
class PDItable {
public:
    // Does nothing when the table exists. False without memory.
    bool create() { return exists() || resize(initialSize); }

    void destroy()
    {
        std::destroy_n(entries, count);
        pdiFree(entries);
        *this = {};
    }

    bool exists() const { return entries != nullptr; }
    int size() const { return count; }
    bool has(int index) const { return index >= 0 && index < count; }
    Entry *begin() const { return entries; }
    Entry *end() const { return entries + count; }

    Entry &operator[](int index) const
    {
        DBGassert(has(index));
        return entries[index];
    }

    // The index of the first entry that matches, or PDI1_NO_ENTRY.
    int find(auto matches) const
    {
        const Entry *found = std::find_if(begin(), end(), matches);
        return found == end() ? PDI1_NO_ENTRY : found - begin();
    }

    int findFree() const
    {
        return find([](const Entry &entry) { return !entry.inUse(); });
    }

    // The index of a free entry, for which the table grows if it must; or PDI1_NO_ENTRY.
    int take()
    {
        if (int index = findFree(); index != PDI1_NO_ENTRY)
            return index;
        int first_new = count;
        if (count >= limit || !resize(std::min(count + growthStep, limit)))
            return PDI1_NO_ENTRY;
        return first_new;
    }

    // Frees the entries in use that match, and returns their number.
    int freeIf(auto matches)
    {
        int freed = 0;
        for (Entry &entry : *this)
            if (entry.inUse() && matches(entry)) {
                entry = Entry{};
                ++freed;
            }
        return freed;
    }

    // Gives back the free end of the array, when that is at least one growth step long.
    void shrink()
    {
        int needed = count;
        while (needed > initialSize && !entries[needed - 1].inUse())
            --needed;
        if (count - needed >= growthStep)
            resize(needed);
    }

private:
    // Entries that are cut off are free, and own nothing.
    bool resize(int newCount)
    {
        PDItablesBusy busy;
        std::size_t bytes = newCount * sizeof(Entry);
        void *block = entries ? PDI1realloc(entries, bytes) : PDI1alloc(bytes);
        if (!block)
            return false;
        entries = static_cast<Entry *>(block);
        for (int i = count; i < newCount; ++i)
            new (entries + i) Entry{};
        count = newCount;
        return true;
    }

    Entry *entries = nullptr;
    int count = 0;
};

// The number of IDs from UDFP_MIN to UDFP_TOP: the limit of a table whose entries have them.
constexpr int UDFP_IDS = UDFP_TOP - UDFP_MIN + 1;
