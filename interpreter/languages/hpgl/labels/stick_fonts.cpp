// The two font files, which are little-endian. The fixed font, "stkfont.fnt":
//
//        0  the version, 4; design units in a cell's width; and in its height (32 bits each)
//       12  a glyph index for each of 256 codes, for 0E, for 0U, and for other sets (16 bits each)
//     1548  glyph words, which the indexes count. From bit 0: the kind (2 bits), x + 12 (6), the
//           flag of the glyph's last word, y + 12 (7). A call has index / 128 in x, the rest in y.
//
// The proportional font, "pstkfnt.fnt", has 36 design units in a cell:
//
//        0  for each code, an unused byte and how far PORIGIN drops
//      512  for each code, its width in 1/32 cell
//      768  257 offsets of programs (16 bits each)
//     1282  the programs: operations, and pairs of signed bytes that draw relative lines
#include "interpreter/languages/hpgl/labels/stick_fonts.h"

#include <optional>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/graphics/curve/vector.h"
#include "interpreter/languages/hpgl/arcs.h"
#include "interpreter/languages/hpgl/state.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/files/fs.h"

namespace {

constexpr int codes = 256;
constexpr int deepest_call = 4;

constexpr std::uint32_t fixed_version = 4;
constexpr std::size_t cell_units = 4, index_tables = 12, glyph_words = 1548;
constexpr int word_bias = 12;
enum word_kind { CALL, MOVE, LINE, CENTER };

constexpr std::size_t widths = 512, program_offsets = 768, programs = 1282;
constexpr float prop_units = 36, width_units = 32;
enum operation {
    PORIGIN = 125,  // to the drop below the cell's origin; the next pair is a move
    COMPOUND,       // draws the programs of two codes
    PENUP_TO,       // a relative move
    PENUP_TO_TOO,   // the same
    ARC,            // by a chord, and the angle between chord and arc
    PCIRCLE,        // a circle through the pen, by its relative centre
};

// The gaps after characters, in tenths of the unit of widths, for the codes from 32 and from 160.
// clang-format off
constexpr std::uint8_t spacings[2][96] = {
    { 0, 86, 78, 56, 57, 56, 56, 85, 78, 78, 57, 57, 85, 56, 86, 64,
     57, 78, 63, 62, 56, 63, 62, 63, 62, 57, 86, 85, 56, 56, 56, 64,
     55, 55, 57, 58, 56, 62, 63, 49, 57, 86, 69, 57, 64, 49, 57, 49,
     63, 54, 62, 57, 56, 57, 57, 41, 56, 56, 56, 78, 64, 78, 71, 26,
     74, 64, 63, 63, 63, 63, 72, 63, 70, 86, 79, 64, 86, 54, 70, 62,
     63, 63, 77, 64, 72, 70, 64, 54, 63, 64, 64, 72, 86, 72, 56,  0},
    { 0, 55, 55, 62, 62, 62, 70, 70, 78, 78, 70, 70, 64, 57, 57, 56,
     41, 56, 64, 79, 49, 63, 56, 70, 86, 64, 55, 56, 62, 62, 64, 63,
     74, 63, 62, 70, 64, 53, 62, 70, 64, 53, 62, 70, 64, 53, 62, 70,
     64, 53, 62, 70, 55, 78, 54, 55, 69, 78, 62, 56, 55, 78, 54, 57,
     62, 70, 53, 54, 55, 55, 64, 49, 63, 78, 78, 49, 49, 49, 62, 57,
     64, 57, 56, 64, 55, 63, 86, 57, 53, 57, 41, 64, 64, 64, 63, 57},
};
// clang-format on

struct font_file {
    int handle;
    byte_span image;

    // Beyond the end, it gives zeros.
    byte_reader at(std::size_t offset) const
    {
        byte_reader in{image};
        in.skip(offset);
        return in;
    }
};

font_file fixed_font, prop_font;

font_file open_font(const char *name)
{
    int handle = FSopenf(name, FS_READ);
    int size = handle ? fsSeek(handle, 0, FS_FROMEND) : -1;
    bool is_rewound = size > 0 && fsSeek(handle, 0, FS_FROMSTART) == 0;
    const std::uint8_t *image = is_rewound ? fsLocate(handle, size) : nullptr;
    return {handle, {image, image ? std::size_t(size) : 0}};
}

int GLstickGlyphIndex(const GLstickGlyph &glyph)
{
    int table = glyph.symbolSet == SYMSET_ROMAN_EXTENSION ? 0
                : glyph.symbolSet == SYMSET_ASCII         ? 1
                                                          : 2;
    return glyph.code < codes
               ? fixed_font.at(index_tables + 2 * (table * codes + glyph.code)).le16()
               : 0;
}

struct glyph_word {
    word_kind kind;
    int x, y;  // as stored
    bool is_last;
};

glyph_word read_word(byte_reader &in)
{
    int bits = in.le16();
    return {word_kind(bits & 3), bits >> 2 & 0x3f, bits >> 9, (bits & 0x100) != 0};
}

PDIpoint point_of(const glyph_word &word)
{
    byte_reader units = fixed_font.at(cell_units);
    PDIpoint cell{float(units.le32()), float(units.le32())};
    return {(word.x - word_bias) / cell.x, (word.y - word_bias) / cell.y};
}

void run_words(int index, GLstickPen &pen, int depth = 0)
{
    byte_reader in = fixed_font.at(glyph_words + 2 * index);
    bool has_begun = false;
    while (in.left() >= 2) {
        glyph_word word = read_word(in);
        if (word.kind == CALL && depth < deepest_call)
            run_words(word.x * 128 + word.y, pen, depth + 1);
        if (word.kind == LINE && !has_begun)
            pen.stepTo({}, false);
        if (word.kind == MOVE || word.kind == LINE)
            pen.stepTo(point_of(word), word.kind == LINE);
        has_begun |= word.kind != CENTER;
        if (word.is_last)
            return;
    }
}

byte_reader GLpropStickProgram(int symbolSet, int code)
{
    bool has_7_bits = symbolSet == SYMSET_ROMAN_EXTENSION || symbolSet == SYMSET_ASCII;
    if (code >= (has_7_bits ? codes / 2 : codes))
        return byte_reader{{}};
    // 0E has the upper half of the programs. Its codes up to LF draw the same as its blank.
    int slot = symbolSet != SYMSET_ROMAN_EXTENSION ? code : codes / 2 + (code <= '\n' ? ' ' : code);
    byte_reader offsets = prop_font.at(program_offsets + 2 * slot);
    int start = offsets.le16(), end = offsets.le16();
    return prop_font.at(programs + start).nested(std::max(end - start, 0));
}

// Runs the program of one code. It counts in design units.
class glyph_program {
public:
    glyph_program(const GLstickGlyph &glyph, GLstickPen &pen, int depth = 0)
        : glyph(glyph), pen(pen), depth(depth), in(GLpropStickProgram(glyph.symbolSet, glyph.code))
    {
    }

    void GLpropStickRunGlyph()
    {
        GL_TRACE(GLYPHS, "Image character\n");
        while (in.left()) {
            int first = in.rest()[0];
            if (first < PORIGIN || first > PCIRCLE)
                pair();
            else
                run(operation(in.u8()));
            draws = first != PORIGIN;
        }
    }

private:
    PDIipoint read_pair() { return {std::int8_t(in.u8()), std::int8_t(in.u8())}; }

    void go(PDIpoint to, bool is_line)
    {
        if (is_line && !has_begun)
            pen.stepTo(position * (1 / prop_units), false);
        has_begun = true;
        position = to;
        pen.stepTo(position * (1 / prop_units), is_line);
    }

    void pair()
    {
        PDIipoint step = read_pair();
        GL_TRACE(GLYPHS, draws ? "LINETO x:%d y:%d\n" : "MOVETO x:%d y:%d\n", step.x, step.y);
        go(position + PDItoReal(step), draws);
    }

    void run(operation op)
    {
        if (op == PORIGIN) {
            GL_TRACE(GLYPHS, "PORIGIN\n");
            return go({0, -float(std::int8_t(prop_font.at(2 * glyph.code + 1).u8()))}, false);
        }
        PDIipoint operand = read_pair();
        if (op == COMPOUND)
            return compound(operand);
        if (op == ARC)
            return GLstickArc(PDItoReal(operand), std::int8_t(in.u8()));
        if (op == PCIRCLE)
            return circle(operand);
        GL_TRACE(GLYPHS, "PENUP TO x:%d y:%d\n", operand.x, operand.y);
        go(position + PDItoReal(operand), false);
    }

    void compound(PDIipoint parts)
    {
        GL_TRACE(GLYPHS, "COMPOUND%d %d\n", parts.x, parts.y);
        for (int code : {parts.x & 0xff, parts.y & 0xff})
            if (depth < deepest_call)
                glyph_program({true, glyph.symbolSet, code}, pen, depth + 1).GLpropStickRunGlyph();
        has_begun = false;
    }

    // `tangent` is the angle from the chord to the start of the arc, in 1/256 turn.
    void GLstickArc(PDIpoint chord, int tangent)
    {
        if (chord == PDIpoint{})
            return;
        float angle = tangent * 360.0f / 256;
        GL_TRACE(GLYPHS, "ARCTO x:%f y:%f tan_angle:%f\n", chord.x, chord.y, angle);
        PDIpoint end = position + chord;
        if (tangent % 128 == 0) {
            GL_TRACE(GLYPHS, "undefined arc\n");
        } else {
            GL_TRACE(GLYPHS, "direction = %sclockwise\n", angle < 0 ? "counter-" : "");
            float across = 0.5f / std::tan(angle * PDI_RADIANS_PER_DEGREE);
            sweep_round(position + chord * 0.5f - PDIperpendicular(chord) * across, -2 * angle);
        }
        go(end, true);
    }

    void circle(PDIipoint center)
    {
        GL_TRACE(GLYPHS, "PCIRCLE center x:%d y:%d\n", center.x, center.y);
        PDIpoint start = position;
        sweep_round(start + PDItoReal(center), 360);
        go(start, true);
    }

    // All chords but the last, which the caller ends exactly.
    void sweep_round(PDIpoint center, float sweep)
    {
        PDIpoint spoke = position - center;
        float radius = PDIlength(spoke), start = GLangleOf(spoke);
        GL_TRACE(GLYPHS, "radius = %f\n", radius);
        int count = std::ceil(std::abs(sweep) / GL_DEFAULT_CHORD);
        for (int i = 1; i < count; ++i)
            go(GLpointOnCircle(center, radius, start + sweep * i / count), true);
    }

    const GLstickGlyph glyph;
    GLstickPen &pen;
    const int depth;
    byte_reader in;
    PDIpoint position{};
    bool draws = false;      // the next pair is a line
    bool has_begun = false;  // the pen is at `position`
};

struct measuring_pen final : GLstickPen {
    void stepTo(PDIpoint p, bool) override
    {
        box = box.value_or(PDIbox{p.x, p.y, p.x, p.y});
        box->extend(p);
    }

    std::optional<PDIbox> box;
};

}  // namespace

void GLopenStickFonts()
{
    fixed_font = open_font("stkfont.fnt");
    if (fixed_font.at(0).le32() != fixed_version)
        fixed_font.image = {};
    prop_font = open_font("pstkfnt.fnt");
    if (!GLstickFontIsOpen(false))
        PCL_TRACE(EVENTS, "%s", "GL: Could not open StickFont\n");
    if (!GLstickFontIsOpen(true))
        PCL_TRACE(EVENTS, "%s", "GL: Could not open Prop. StickFont\n");
}

void GLcloseStickFonts()
{
    for (font_file *font : {&fixed_font, &prop_font})
        if (int handle = std::exchange(*font, {}).handle)
            FSclose(handle);
}

bool GLstickFontIsOpen(bool proportional)
{
    return !(proportional ? prop_font : fixed_font).image.empty();
}

void GLstickRunGlyph(const GLstickGlyph &glyph, GLstickPen &pen)
{
    if (glyph.proportional)
        glyph_program(glyph, pen).GLpropStickRunGlyph();
    else
        run_words(GLstickGlyphIndex(glyph), pen);
}

PDIpoint GLstickCenter(const GLstickGlyph &glyph)
{
    if (!glyph.proportional) {
        byte_reader words = fixed_font.at(glyph_words + 2 * GLstickGlyphIndex(glyph));
        if (glyph_word first = read_word(words); first.kind == CENTER)
            return point_of(first);
    }
    measuring_pen pen;
    GLstickRunGlyph(glyph, pen);
    auto [x0, y0, x1, y1] = pen.box.value_or(PDIbox{});
    return {(x0 + x1) / 2, (y0 + y1) / 2};
}

float GLpropStickWidth(int code)
{
    return code == ' ' ? 1 : code < codes ? prop_font.at(widths + code).u8() / width_units : 0;
}

float GLpropStickSpacing(int code)
{
    bool has_gap = code < codes && code % 128 >= ' ';
    return has_gap ? spacings[code / 128][code % 128 - ' '] / (10 * width_units) : 0;
}
