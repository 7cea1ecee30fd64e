// pool_array.h: an array in the interpreter's memory that grows at its end.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <utility>

#include "interpreter/graphics/device/memory.h"

// `size` never exceeds `capacity`. Spans from items() and pointers into them end with the next
// append() or shrinkToFit(), which may move the block.
template <class T>
class HPpoolArray {
public:
    std::span<T> items() const { return {memory.get(), size}; }

    // False, with nothing added, when memory is lacking.
    [[nodiscard]] bool append(std::span<const T> more)
    {
        std::size_t needed = size + more.size();
        // Asks for a quarter more than needed and a fixed minimum, so that small appends rarely
        // resize: for 100 items of 4 bytes that is 100 + 25 + 32 = 157.
        if (needed > capacity && !resize(needed + needed / 4 + least_growth))
            return false;
        std::ranges::copy(more, memory.get() + size);
        size = needed;
        return true;
    }

    void truncate(std::size_t count) { size = std::min(size, count); }

    void shrinkToFit()
    {
        if (size == 0)
            *this = {};
        else if (size < capacity)
            resize(size);
    }

private:
    static constexpr std::size_t least_growth = 128 / sizeof(T);

    // The block is released for the call and taken back whatever the outcome. Since `capacity`
    // changes only on success, shrinkToFit() can ignore a failure.
    bool resize(std::size_t count)
    {
        T *block = memory.release();
        bool resized = PDIresizeArray(block, count);
        memory.reset(block);
        if (resized)
            capacity = count;
        return resized;
    }

    PDIowned<T[]> memory;
    std::size_t size = 0, capacity = 0;
};
