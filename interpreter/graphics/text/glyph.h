// glyph.h: a character as the font store renders it: a bitmap, or a stream of outline operators.
//
// A stream is a sequence of 32-bit words: an operator, then its coordinates as x, y pairs, in
// pixels from the top left corner of the glyph's box. In the fixed coding, operators are integers
// and coordinates have 16 fraction bits; in the float coding both are floats.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/device/result.h"

struct PDIstate;

enum PDIglyphKind : std::uint8_t {
    GLYPH_BLANK = 1,
    GLYPH_BITMAP = 2,
    GLYPH_FIXED_OUTLINE = 3,
    GLYPH_FLOAT_OUTLINE = 4,
    GLYPH_FIXED_OUTLINE_EVEN_ODD = 7,
    GLYPH_FLOAT_OUTLINE_EVEN_ODD = 8,
};

enum PDIoutlineOperator {
    OUTLINE_NOP,
    OUTLINE_MOVE,
    OUTLINE_CURVE,
    OUTLINE_LINE,
    OUTLINE_CLOSE,
    OUTLINE_END,
    OUTLINE_SIZE,   // optional, first: the integer counts of moves, lines, curves and closes
    NARG_ARRAY_DIM  // the number of operators
};

struct PDIglyph {
    PDIipoint offset;  // from the drawing position to the top left corner of its box
    PDIipoint size;    // pixels
    PDIglyphKind kind;

    // The stream, or rows of whole words with the leftmost pixel in bit 31.
    std::span<const std::uint32_t> data;
};

// Appends the outline to the current path, for a drawing position in device space. PDI_TYPECHECK
// when the glyph is no outline, or its stream is damaged.
PDIresult fntOutlineToPath(PDIstate *state, const PDIglyph &glyph, PDIipoint position);

// How many points that takes; an estimate when the stream doesn't say.
int fntOutlinePoints(const PDIglyph &glyph);
