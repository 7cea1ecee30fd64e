// band.h: the plane that a renderer paints into, and the rows in which it prepares operands.
#pragma once

#include <cstddef>
#include <cstdint>

#include "interpreter/render/blit/rop.h"
#include "interpreter/render/blit/rows.h"
#include "interpreter/render/surface/geometry.h"

struct DLScreen;

// A run of pixels within the band. Every operand row of a span starts with the word that holds x1.
struct DLspan {
    DLwordRun words;
    int x1;
    int x2;
    int wordX;  // the page column of the first pixel of the first word

    int offset() const { return x1 - wordX; }
    int length() const { return x2 - x1 + 1; }
};

struct DLband {
    // Memory for the scratch rows of a band that is `width` pixels wide.
    static std::size_t scratchBytes(DLpixelLayout layout, int width);

    DLband(DLpixelLayout layout, const DLbox &box, void *data, int widthBytes, void *scratch);

    DLspan span(int x1, int x2) const
    {
        int left = x1 - box.xMin;
        int right = x2 - box.xMin;
        int first = layout.wordOf(left);
        return {{first, layout.wordOf(right) - first + 1, layout.leftMask(left),
                 layout.rightMask(right)},
                x1,
                x2,
                box.xMin + (first << layout.wordShift)};
    }

    std::uint32_t *words(int y, const DLspan &span) const
    {
        return data + (y - box.yMin) * rowWords + span.words.first;
    }

    // Lays bits of a 1-bit row, from bit `from` on, onto the span: a set bit becomes full ink.
    void placeBits(const std::uint32_t *row, int from, const DLspan &span, std::uint32_t *to) const;

    // Turns grey levels into `count` words that start at (x, y): by the screen, or without one by
    // their top bits.
    void quantize(const DLScreen *screen, const std::uint8_t *levels, int x, int y,
                  std::uint32_t *to, int count) const;

    const DLpixelLayout layout;
    const DLbox box;
    std::uint32_t *const data;
    const std::ptrdiff_t rowWords;

    // Scratch rows, each as wide as the band.
    std::uint32_t *sourceRow;
    std::uint32_t *patchMaskRow;
    std::uint32_t *fillRow;
    std::uint32_t *patternMaskRow;
    std::uint32_t *writeMaskRow;
    std::uint32_t *bitRow;
    std::uint8_t *sourceGreys;  // lasts while a patch repeats one of its rows
    std::uint8_t *greys;        // lasts until it is quantized
};
