// smoothing.h: enlarges a bitmap by two or four, and smooths its slanted edges on the way.
//
// Each pixel becomes a block. A corner of the block takes the other colour where the pixel is a
// step in a staircase: its two neighbours at that corner differ from it, and those opposite don't.
// Where both edges go on straight for two more pixels, the corner is meant and stays.
#pragma once

#include <array>
#include <cstdint>
#include <span>

// Five rows of five pixels around the one that is enlarged, the leftmost in bit 4. The block has
// its top left pixel in the highest of its factor * factor bits.
std::uint16_t BMsmoothWindow(const std::array<std::uint8_t, 5> &window, int factor);

// Enlarges the middle one of five rows of `count` pixels into two or four rows, which must be white
// before. Rows have their leftmost pixel in bit 31; a null one is white.
void BMsmoothRow(std::span<const std::uint32_t *const, 5> rows, std::span<std::uint32_t *const> to,
                 int count);
