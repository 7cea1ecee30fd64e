// source_rows.h: the last few rows of an image's source, in a ring.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/memory.h"

class IMGsourceRows {
public:
    // The number of bytes behind each row that may be read.
    static constexpr int slack = 8;

    IMGsourceRows() = default;
    IMGsourceRows(const IMGsourceRows &) = delete;
    ~IMGsourceRows();

    bool allocate(int count, int rowBytes);  // once; false without memory

    std::span<std::uint8_t> row(int number) const { return {slots[number % count], rowBytes}; }

    // Element k is row `first` + k, for as many rows as are held.
    const std::uint8_t *const *from(int first) const { return &slots[first % count]; }

private:
    PDIowned<std::uint8_t *[]> slots;  // every row twice, so that from() needn't wrap
    PDIowned<std::uint8_t[]> block;    // null when each row has a block of its own
    int count = 0;
    std::size_t rowBytes = 0;
};
