// clustered_dot.h: the built-in halftone cells and fill patterns, computed at their first use.
//
// A cell holds round dots on a 45 degree lattice with the vectors (n, n) and (n, -n), so that a
// screen has 600 / (n sqrt 2) lines an inch. Its pixels are ranked by the spot function
//
//     cos(pi (x + y) / n) + cos(pi (x - y) / n)
//
// which grows black dots up to a checkerboard, and then shrinks white ones. Pixels of equal value
// in different dots take turns in dispersed order, which gives a large cell its many levels.
#pragma once

#include <array>
#include <cstdint>

#include "interpreter/graphics/device/geometry.h"

enum PDIbuiltinScreen {
    SCREEN_FINE,     // 96 x 96, 141 lines an inch
    SCREEN_COARSE,   // 32 x 32, 53
    SCREEN_CLUSTER,  // 128 x 128, 106
    SCREEN_GRAY,     // 16 x 16, 106
};

struct PDIcell {
    int size;  // of a side
    // 1 to 255, row by row. A pixel takes ink when gray + threshold is 256 or more, so high
    // thresholds are the first to take it.
    const std::uint8_t *thresholds;
};

// The thresholds make the tone linear on a page of `depth` bits, 1 or 2.
PDIcell PDI1builtinScreen(PDIbuiltinScreen screen, int depth);

// For 2-bit pages: the pixel's level by gray + threshold - 255.
extern const std::array<std::uint8_t, 256> PDI1levelTable;

// PCL 5's patterns: cross-hatch -6 to -1, or shade level 1 to 7. One word a row, the leftmost pixel
// in bit 31. They are as large on paper at 300 and at 600 x 300 dpi as at 600.
using PDIbuiltinPattern = std::array<std::uint32_t, 32>;
PDIbuiltinPattern PDI1builtinPattern(int pattern, PDIipoint resolution);
