// dots.h: images of halftoned dots, and what is done to them on their way to a sheet: laid over
// each other, turned by quarters, enlarged.
//
// Rows begin on whole bytes, with the first dot in the highest bits. A dot has 1, 2, 4 or 8 bits;
// 0 is white.
#pragma once

#include <cstddef>
#include <cstdint>

// Rows in somebody else's memory.
struct dots {
    std::byte *data = nullptr;
    std::uint32_t width = 0;
    std::uint32_t rows = 0;
    std::uint32_t depth = 1;
    std::uint32_t row_bytes = 0;

    std::uint32_t size() const { return row_bytes * rows; }
};

// With the shortest rows that hold the dots.
dots dots_of_size(std::uint32_t width, std::uint32_t rows, std::uint32_t depth);

// Combines the image's dots with those of the sheet by OR, with its upper left corner at (x, y).
// What lies outside the sheet is cut off. Both have the same depth.
void dots_lay_over(const dots &sheet, const dots &image, std::int32_t x, std::int32_t y);

// Turns the image clockwise by so many quarters. `turned` has the size that this gives; each of its
// bytes is written.
void dots_turn(const dots &image, unsigned quarters, const dots &turned);

// Fills `part` from the image with each dot repeated `factor` times in both directions. The part's
// upper left corner lies at (left, top) of the enlarged image. Beyond the image it is white.
void dots_enlarge(const dots &image, std::uint32_t factor, std::uint32_t left, std::uint32_t top,
                  const dots &part);
