/*
 * Decodes a glyph's outline stream into path operators. fntOutlineToPath() walks the words, checks
 * that each operator has its coordinates, and appends to the current path. fntOutlinePoints()
 * tells beforehand how much room that takes.
 */
#include "interpreter/graphics/text/glyph.h"

#include <bit>
#include <cmath>

#include "interpreter/graphics/path/path.h"

namespace {

// How many words follow each operator, in the order of PDIoutlineOperator.
constexpr std::size_t argument_count[NARG_ARRAY_DIM] = {0, 2, 6, 2, 0, 0, 4};
constexpr int usual_points = 1000;  // room for an outline without OUTLINE_SIZE

bool is_fixed(const PDIglyph &glyph)
{
    return glyph.kind == GLYPH_FIXED_OUTLINE || glyph.kind == GLYPH_FIXED_OUTLINE_EVEN_ODD;
}

bool is_float(const PDIglyph &glyph)
{
    return glyph.kind == GLYPH_FLOAT_OUTLINE || glyph.kind == GLYPH_FLOAT_OUTLINE_EVEN_ODD;
}

std::uint32_t operator_of(const PDIglyph &glyph, std::uint32_t word)
{
    return is_fixed(glyph) ? word : PDItoInt(std::bit_cast<float>(word));
}

float coordinate_of(const PDIglyph &glyph, std::uint32_t word)
{
    // The word is signed with 16 fraction bits: 0x00018000 is 1.5 and 0xFFFF8000 is -0.5.
    return is_fixed(glyph) ? std::ldexp(float(std::int32_t(word)), -16)
                           : std::bit_cast<float>(word);
}

PDIresult apply(PDIstate *state, std::uint32_t op, auto point)
{
    switch (op) {
    case OUTLINE_MOVE:
        return pathMoveTo(state, point(0));
    case OUTLINE_LINE:
        return pathLineToDevice(state, point(0));
    case OUTLINE_CURVE:
        return pathCurveToDevice(state, point(0), point(1), point(2));
    case OUTLINE_CLOSE:
        return pathClose(state);
    // OUTLINE_NOP and OUTLINE_SIZE add nothing to the path.
    default:
        return PDI_OK;
    }
}

}  // namespace

PDIresult fntOutlineToPath(PDIstate *state, const PDIglyph &glyph, PDIipoint position)
{
    if (!is_fixed(glyph) && !is_float(glyph))
        return PDI_TYPECHECK;
    PDIipoint corner = position + glyph.offset;
    for (std::span stream = glyph.data; !stream.empty();) {
        std::uint32_t op = operator_of(glyph, stream[0]);
        if (op == OUTLINE_END)
            return PDI_OK;
        // The range is checked before the table is read. A line needs 3 words with its operator,
        // so 2 remaining words mean a damaged stream.
        if (op >= NARG_ARRAY_DIM || stream.size() <= argument_count[op])
            break;
        auto point = [&](int i) {
            return PDIpoint{corner.x + coordinate_of(glyph, stream[1 + 2 * i]),
                            corner.y + coordinate_of(glyph, stream[2 + 2 * i])};
        };
        if (PDIresult error = apply(state, op, point))
            return error;
        stream = stream.subspan(1 + argument_count[op]);
    }
    // Also reached when the words run out before OUTLINE_END. What was appended by then stays in
    // the path.
    return PDI_TYPECHECK;
}

int fntOutlinePoints(const PDIglyph &glyph)
{
    std::span data = glyph.data;
    if (data.size() <= argument_count[OUTLINE_SIZE] || operator_of(glyph, data[0]) != OUTLINE_SIZE)
        return usual_points;
    // Each point takes at least one word of the stream.
    std::uint64_t points = std::uint64_t{data[1]} + data[2] + 3 * std::uint64_t{data[3]} + data[4];
    // 2 moves, 10 lines, 4 curves and 2 closes give 2 + 10 + 12 + 2 = 26, plus 1. The sum has 64
    // bits so that huge counts can't wrap, and the stream's length caps it.
    return std::min<std::uint64_t>(points, data.size()) + 1;
}
