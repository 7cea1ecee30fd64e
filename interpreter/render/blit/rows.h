// rows.h: moving, repeating, enlarging and converting the pixels of one row.
//
// Bit rows are words with the leftmost pixel in bit 31. Byte rows hold one grey level a pixel. No
// routine reads a word or byte of its source that holds no wanted pixel.
#pragma once

#include <cstddef>
#include <cstdint>

#include "interpreter/render/surface/pixel_layout.h"

// Copies `count` bits (at least 1) from bit `from` of `source` on, so that they begin at bit
// `offset` (0 to 31) of the first word of `to`. The other bits of the words written are undefined.
void bitRowCopy(const std::uint32_t *source, int from, std::uint32_t *to, int offset, int count);

// Make `words` words of depth 2 or 8 from a bit row: a set bit becomes full ink.
void bitRowExpand2(const std::uint32_t *source, std::uint32_t *to, int words);
void bitRowExpand8(const std::uint32_t *source, std::uint32_t *to, int words);

// Makes `words` words whose pixels are the top bits of the grey levels.
void byteRowPack(DLpixelLayout layout, const std::uint8_t *greys, std::uint32_t *to, int words);

// to[i] = period[(phase + i) mod length], for 0 <= phase < length.
void byteRowRepeat(const std::uint8_t *period, int length, int phase, std::uint8_t *to, int count);
void wordRowRepeat(const std::uint32_t *period, int length, int phase, std::uint32_t *to,
                   int count);

// Pixels of a plane along a row or a column, forwards or backwards.
struct DLpixelLine {
    const void *data;
    int depth;             // 1, 2 or 8
    std::ptrdiff_t first;  // in pixels from the start of `data`, as the step
    std::ptrdiff_t step;
};

// Maps `dest` pixels onto `source` pixels: pixel i takes (i * source + bias) div dest. Both lengths
// are 1 to 32767, and 0 <= bias < source.
struct DLscaler {
    int source;
    int dest;
    int bias = 0;

    int sourceOf(int i) const { return (i * source + bias) / dest; }
};

// byteRowScale() may overwrite so many bytes behind its last pixel.
constexpr int DL_SCALE_SLACK = 8;

// Writes the grey levels of the scaled pixels `first` to `first + count - 1`.
void byteRowScale(const DLpixelLine &line, DLscaler scaler, int first, std::uint8_t *to, int count);

// Puts the bytes of each word into the order in which its pixels lie on the page.
void wordRowToBytes(std::uint32_t *words, std::size_t count);
