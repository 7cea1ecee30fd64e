// pixel_rows.h: the rows of pixels in the raster pipeline. Inside, a pixel has one byte, whatever
// its depth. In memory rows are packed, with the first pixel in the highest bits. Depths are 1, 2,
// 4 or 8 bits.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace machine {

using pixel_row = std::vector<std::uint8_t>;

constexpr unsigned highest_level(unsigned depth)
{
    return (1u << depth) - 1;
}

void unpack_row(std::span<const std::byte> packed, unsigned depth, pixel_row &row);
// The row has as many pixels as `packed` takes.
void pack_row(const pixel_row &row, unsigned depth, std::span<std::byte> packed);

// Gives each pixel the nearest level of the new depth.
void change_depth(pixel_row &row, unsigned depth, unsigned new_depth);
// Repeats pixels so that the first `width` become `new_width`. Leaves a row that would not grow.
void widen_row(pixel_row &row, std::size_t width, std::size_t new_width);

std::uint32_t sum_of_levels(const pixel_row &row);

}  // namespace machine
