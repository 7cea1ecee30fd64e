// pixel_layout.h: where the pixels of a plane lie in its 32-bit words.
//
//     depth 1: 32 pixels a word, the leftmost in bit 31
//     depth 2: 16 pixels a word, the leftmost in bits 31 and 30
//     depth 8:  4 pixels a word, the leftmost in bits 7 to 0, so that a row is a row of bytes
//
// Words are in the processor's byte order. Pixels are ink: 0 is white.
#pragma once

#include <bit>
#include <cstdint>

static_assert(std::endian::native == std::endian::little, "rows of depth 8 are read as bytes");

constexpr std::uint32_t DL_ALL_ONES = 0xffffffff;

struct DLpixelLayout {
    int depth;
    int wordShift;  // log2 of the pixels a word

    constexpr explicit DLpixelLayout(int depth)
        : depth(depth), wordShift(5 - std::countr_zero(static_cast<unsigned>(depth)))
    {
    }

    constexpr int pixelsPerWord() const { return 1 << wordShift; }
    constexpr int wordOf(int x) const { return x >> wordShift; }
    constexpr int wordsFor(int width) const { return wordOf(width + pixelsPerWord() - 1); }

    // The bits of pixel x and of those right of it in its word.
    constexpr std::uint32_t leftMask(int x) const
    {
        int before = x * depth & 31;
        return depth == 8 ? DL_ALL_ONES << before : DL_ALL_ONES >> before;
    }

    // The bits of pixel x and of those left of it in its word.
    constexpr std::uint32_t rightMask(int x) const
    {
        int after = 32 - depth - (x * depth & 31);
        return depth == 8 ? DL_ALL_ONES >> after : DL_ALL_ONES << after;
    }

    // A word whose pixels all hold the top bits of `grey`.
    constexpr std::uint32_t solidWord(std::uint8_t grey) const
    {
        std::uint32_t one_in_each_pixel = DL_ALL_ONES / ((1u << depth) - 1);
        return (grey >> (8 - depth)) * one_in_each_pixel;
    }
};

// Pixel x of a row of depth 1.
constexpr bool DLbitAt(const std::uint32_t *row, int x)
{
    return row[x >> 5] >> (~x & 31) & 1;
}

constexpr void DLsetBit(std::uint32_t *row, int x)
{
    row[x >> 5] |= std::uint32_t{1} << (~x & 31);
}
