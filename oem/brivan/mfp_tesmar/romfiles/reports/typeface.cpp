// typeface.cpp: writes a TrueType font for download, with all numbers big-endian:
//
//   header     format 0, orientation 0, symbol set (2), technology 1, variety 0, characters (2);
//              then segments of a name (2), a size (4) and data: "GT", and 0xFFFF as the end
//   "GT"       a font file without glyphs, whose empty table "gdir" stands for "loca" and "glyf"
//   character  format 1, class 1, size of this field and the rest (2), left side bearing (2),
//              advance (2), glyph number (2), and the glyph as "glyf" would hold it
//
// Glyphs are written without their instructions, and composite ones as simple outlines.
#include "oem/brivan/mfp_tesmar/romfiles/reports/typeface.h"

#include <stdexcept>
#include <string>
#include <vector>

#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H

namespace {

using enum xl_attr;
using enum xl_op;

constexpr long truetype_technology = 1, truetype_format = 1, class_with_metrics = 1;
constexpr long null_segment = 0xFFFF;

std::string number(long value, int size)
{
    std::string bytes;
    while (size-- > 0)
        bytes += static_cast<char>(value >> 8 * size);
    return bytes;
}

std::string words(std::initializer_list<long> values)
{
    std::string bytes;
    for (long value : values)
        bytes += number(value, 2);
    return bytes;
}

// --- the header

struct table {
    std::string tag, data;
};

table read_table(FT_Face face, const std::string &tag)
{
    const FT_ULong code = FT_MAKE_TAG(tag[0], tag[1], tag[2], tag[3]);
    FT_ULong size = 0;
    FT_Load_Sfnt_Table(face, code, 0, nullptr, &size);
    std::string data(size, '\0');
    if (FT_Load_Sfnt_Table(face, code, 0, reinterpret_cast<FT_Byte *>(data.data()), &size) != 0)
        throw std::runtime_error{"a font lacks its table " + tag};
    return {tag, data};
}

long checksum(std::string_view data)
{
    byte_reader in{as_byte_span(data)};
    std::uint32_t sum = 0;
    for (std::size_t i = 0; i < data.size(); i += 4)
        sum += in.be32();
    return sum;
}

// A font file of four to seven tables, which are given in the order of their tags.
std::string font_file(const std::vector<table> &tables)
{
    constexpr long header_size = 12, entry_size = 16;
    const long count = std::ssize(tables);
    // Version 1.0, the number of tables, and three values for a binary search, which starts with
    // the first 4 entries: their bytes, the logarithm of 4, and the bytes of the others.
    std::string directory = words({1, 0, count, 4 * entry_size, 2, (count - 4) * entry_size});
    std::string body;
    for (const table &entry : tables) {
        std::string padded = entry.data;
        padded.resize((padded.size() + 3) / 4 * 4);
        long offset = padded.empty() ? 0 : header_size + count * entry_size + std::ssize(body);
        directory += entry.tag + number(checksum(padded), 4) + number(offset, 4) +
                     number(std::ssize(entry.data), 4);
        body += padded;
    }
    return directory + body;
}

// Glyph 0 is the missing character. All have the same metrics here; each brings its own.
std::string global_data(FT_Face face, long glyphs)
{
    constexpr std::size_t glyph_count_at = 4, metrics_count_at = 34;
    table maxp = read_table(face, "maxp"), hhea = read_table(face, "hhea");
    maxp.data.replace(glyph_count_at, 2, words({glyphs}));
    hhea.data.replace(metrics_count_at, 2, words({1}));
    table hmtx{"hmtx", words({face->units_per_EM}) + std::string(2 * glyphs, '\0')};
    return font_file({{"gdir", ""}, read_table(face, "head"), hhea, hmtx, maxp});
}

// --- characters

std::string simple_glyph(const FT_Outline &outline)
{
    if (outline.n_contours == 0)
        return {};
    FT_BBox box;
    FT_Outline_Get_CBox(&outline, &box);
    std::string glyph = words({outline.n_contours, box.xMin, box.yMin, box.xMax, box.yMax});
    for (int i = 0; i < outline.n_contours; ++i)
        glyph += words({outline.contours[i]});
    glyph += words({0});  // bytes of instructions

    std::string flags, xs, ys;
    FT_Vector last{};
    for (int i = 0; i < outline.n_points; ++i) {
        const FT_Vector &point = outline.points[i];
        flags += static_cast<char>(outline.tags[i] & FT_CURVE_TAG_ON);
        xs += words({point.x - last.x});
        ys += words({point.y - last.y});
        last = point;
    }
    return glyph + flags + xs + ys;
}

std::string character_data(const FT_GlyphSlotRec &slot, long glyph_number)
{
    std::string rest = words({slot.metrics.horiBearingX, slot.metrics.horiAdvance, glyph_number}) +
                       simple_glyph(slot.outline);
    return number(truetype_format, 1) + number(class_with_metrics, 1) +
           words({2 + std::ssize(rest)}) + rest;
}

void put_data_op(ipage_writer &writer, xl_attr length_id, xl_op op, std::string_view data)
{
    ipage_put_attr_scalar(writer, static_cast<std::uint32_t>(data.size()), length_id,
                          xl_type::uint16);
    ipage_put_op(writer, op);
    ipage_put_embedded_bytes(writer, as_byte_span(data));
}

}  // namespace

typeface::typeface(const char *path)
{
    if (FT_Init_FreeType(&library_) != 0 || FT_New_Face(library_, path, 0, &face_) != 0)
        throw std::runtime_error{std::string{"can't read "} + path};
}

typeface::~typeface()
{
    FT_Done_FreeType(library_);
}

const FT_GlyphSlotRec &typeface::load(char16_t character, FT_Int32 flags)
{
    FT_UInt glyph = FT_Get_Char_Index(face_, character);
    if (glyph == 0 || FT_Load_Glyph(face_, glyph, flags) != 0)
        throw std::runtime_error{"a font lacks the character " + std::to_string(character)};
    return *face_->glyph;
}

double typeface::advance(char16_t character)
{
    return static_cast<double>(load(character, FT_LOAD_NO_SCALE).metrics.horiAdvance) /
           face_->units_per_EM;
}

const FT_GlyphSlotRec &typeface::render(char16_t character, unsigned dots_per_em)
{
    FT_Set_Pixel_Sizes(face_, 0, dots_per_em);
    return load(character, FT_LOAD_RENDER | FT_LOAD_MONOCHROME | FT_LOAD_NO_HINTING);
}

void typeface::download(ipage_writer &writer, std::string_view name, std::uint16_t symbol_set,
                        std::u16string_view characters, std::uint16_t first_code)
{
    const long count = std::ssize(characters);
    std::string global = global_data(face_, count + 1);
    ipage_put_name(writer, FontName, name);
    ipage_put_ubyte_op(writer, FontFormat, 0, BeginFontHeader);
    put_data_op(writer, FontHeaderLength, ReadFontHeader,
                words({0, symbol_set, truetype_technology << 8, count}) + "GT" +
                    number(std::ssize(global), 4) + global + words({null_segment, 0, 0}));
    ipage_put_op(writer, EndFontHeader);

    ipage_put_name(writer, FontName, name);
    ipage_put_op(writer, BeginChar);
    for (long i = 0; i < count; ++i) {
        ipage_put_attr_scalar(writer, static_cast<std::uint32_t>(first_code + i), CharCode,
                              xl_type::uint16);
        put_data_op(writer, CharDataSize, ReadChar,
                    character_data(load(characters[i], FT_LOAD_NO_SCALE), i + 1));
    }
    ipage_put_op(writer, EndChar);
}
