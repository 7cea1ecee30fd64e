// code_table.h: reference-counted records by 16-bit codes, in 256 pages that are allocated when
// needed.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "interpreter/graphics/device/memory.h"
#include "interpreter/runtime/records/ref_ptr.h"

// Holds one reference to each of its records.
template <class T>
class PDIcodeTable {
public:
    static constexpr int pageCount = 256, pageSize = 256;

    PDIcodeTable() = default;
    PDIcodeTable(const PDIcodeTable &) = delete;
    ~PDIcodeTable() { clear(); }

    T *get(std::uint16_t code) const
    {
        return hasPage(code / pageSize) ? pages[code / pageSize][code % pageSize] : nullptr;
    }

    bool hasPage(int page) const { return pages && pages[page]; }

    // Replaces what the code had. False, with no record changed, when memory is lacking.
    [[nodiscard]] bool store(std::uint16_t code, RefPtr<T> record)
    {
        if (!reserve(code))
            return false;
        remove(code);
        pages[code / pageSize][code % pageSize] = record.take();
        return true;
    }

    // After this, store() of the code can't fail until the next allocation.
    [[nodiscard]] bool reserve(std::uint16_t code)
    {
        if (hasPage(code / pageSize))
            return true;
        // The page comes first: its allocation may run a reclaimer that clears this table.
        PDIowned<T *[]> page = PDInewArray<T *>(pageSize);
        if (page && !pages)
            pages = PDInewArray<T **>(pageCount).release();
        if (!page || !pages)
            return false;
        pages[code / pageSize] = page.release();
        return true;
    }

    void remove(std::uint16_t code)
    {
        if (get(code))
            RefCountRemove(std::exchange(pages[code / pageSize][code % pageSize], nullptr));
    }

    // Calls visit(code, record) in the order of the codes.
    void forEach(auto visit) const
    {
        for (int page = 0; pages && page < pageCount; ++page)
            for (int i = 0; pages[page] && i < pageSize; ++i)
                if (T *record = pages[page][i])
                    visit(std::uint16_t(page * pageSize + i), record);
    }

    // Adds all records of another table. False when memory ran out on the way.
    [[nodiscard]] bool share(const PDIcodeTable &other)
    {
        bool complete = true;
        other.forEach([&](std::uint16_t code, T *record) {
            complete = complete && store(code, RefShare(record));
        });
        return complete;
    }

    // Frees all memory. Returns how many records there were.
    int clear()
    {
        int count = 0;
        forEach([&](std::uint16_t, T *record) {
            RefCountRemove(record);
            ++count;
        });
        for (int page = 0; pages && page < pageCount; ++page)
            PDI1fontFree(pages[page]);
        PDI1fontFree(std::exchange(pages, nullptr));
        return count;
    }

private:
    T ***pages = nullptr;
};
