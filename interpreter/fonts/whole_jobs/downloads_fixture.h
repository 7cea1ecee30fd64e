// downloads_fixture.h: a tiny TrueType font and a bitmap font, as PCL 5 and PCL XL download them.
//
// Outlines are given in tenths of the em, so that a test can say where their ink must be. The bytes
// of a download are laid out as languages/pcl5/font_download.cpp and character_download.cpp, and
// fonts/pclxl/downloads.cpp begin with; those of TrueType's tables as OpenType specifies them.
#pragma once

#include <numeric>
#include <string>
#include <utility>
#include <vector>

#include "interpreter/fonts/scaler/dejavu_fixture.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/languages/pclxl/job_fixture.h"

namespace font_jobs {

using dejavu::be32, dejavu::segment, dejavu::null_segment;
using std::string;
using xl::bytes;

inline string be16(std::initializer_list<int> values)
{
    string result;
    for (int value : values)
        result += dejavu::be16(value);
    return result;
}

enum glyph_id {
    EMPTY,
    BLOCK,
    ROUND,     // has no point on its curve
    ACCENT,    // above BLOCK
    ACCENTED,  // composed of BLOCK and ACCENT
    DASH,      // full width
    ENDLESS,   // composed of itself
    GLYPH_COUNT,
};

struct glyph_shape {
    int left, bottom, right, top, advance;
    double coverage = 1;  // how much of the box is black
};

constexpr glyph_shape shapes[GLYPH_COUNT] = {
    {0, 0, 0, 0, 5},          // EMPTY
    {1, 0, 5, 7, 6},          // BLOCK
    {0, 0, 8, 8, 9, 5. / 6},  // ROUND
    {1, 8, 5, 9, 6},          // ACCENT
    {1, 0, 5, 9, 6, 8. / 9},  // ACCENTED: white between its parts
    {0, 2, 10, 4, 10},        // DASH
    {1, 0, 5, 7, 6},          // ENDLESS
};

constexpr int unencoded = 0xffff;  // the code of a glyph that is only a part of others
constexpr int roman8 = SYMSET_ROMAN8;

struct truetype_font {
    int em = 2048;
    bool has_metrics = true;  // the tables hhea and hmtx

    int units(int tenths) const { return (tenths * em + 5) / 10; }

    // As in the table glyf.
    string glyph(glyph_id id) const
    {
        constexpr int word_offsets = 0x3, more_parts = 0x20;
        const glyph_shape &shape = shapes[id];
        int x0 = units(shape.left), y0 = units(shape.bottom);
        int x1 = units(shape.right), y1 = units(shape.top);
        switch (id) {
        case EMPTY:
            return "";
        case ACCENTED:
            return be16({-1, x0, y0, x1, y1, word_offsets | more_parts, BLOCK, 0, 0, word_offsets,
                         ACCENT, 0, 0});
        case ENDLESS:
            return be16({-1, x0, y0, x1, y1, word_offsets, ENDLESS, 0, 0});
        default: {
            constexpr int contours = 1, last_point = 3, instructions = 0;
            const char is_on_curve = id == ROUND ? 0 : 1;
            const string flags(last_point + 1, is_on_curve);
            const string x_steps = be16({x0, 0, x1 - x0, 0}),
                         y_steps = be16({y0, y1 - y0, 0, y0 - y1});
            return be16({contours, x0, y0, x1, y1, last_point, instructions}) + flags + x_steps +
                   y_steps;
        }
        }
    }

    // A font file without cmap. Downloads lack glyf and loca too.
    string global_data(bool with_glyphs = false) const
    {
        string head = be16({1, 0, 1, 0, 0, 0, 0x5f0f, 0x3cf5, 3, em}) + string(16, 0) +
                      be16({0, 0, em, em, 0, 8, 2, 0, 0});
        string hhea = be16({1, 0, units(9), -units(1), 0, em, 0, 0, em, 1}) + string(14, 0) +
                      be16({GLYPH_COUNT});
        string maxp = be16({1, 0, GLYPH_COUNT, 4, 1, 8, 2, 2, 0, 0, 0, 0, 0, 0, 2, 1});
        string hmtx;
        for (const glyph_shape &shape : shapes)
            hmtx += be16({units(shape.advance), units(shape.left)});

        std::vector<std::pair<string, string>> tables{{"gdir", ""}, {"head", head}};
        if (has_metrics) {
            tables.emplace_back("hhea", hhea);
            tables.emplace_back("hmtx", hmtx);
        }
        tables.emplace_back("maxp", maxp);
        if (with_glyphs) {
            string glyf, loca = be16({0});  // loca has where each glyph ends, in units of 2 bytes
            for (int id = 0; id < GLYPH_COUNT; ++id) {
                glyf += glyph(glyph_id(id));
                loca += be16({int(glyf.size() / 2)});
            }
            tables.emplace_back("glyf", glyf);
            tables.emplace_back("loca", loca);
        }
        string directory = be16({1, 0, int(tables.size()), 0, 0, 0}), contents;
        for (const auto &[tag, table] : tables) {
            std::size_t offset = table.empty() ? 0 : 12 + 16 * tables.size() + contents.size();
            directory += tag + be32(0) + be32(offset) + be32(table.size());
            contents += table + string(-table.size() % 4, 0);  // up to a multiple of 4 bytes
        }
        return directory + contents;
    }
};

// An L of 10 x 4 dots, with 16 dots of ink.
inline const string bitmap_rows = be16({0xc000, 0xc000, 0xc000, 0xffc0});
constexpr double bitmap_coverage = 0.4;

namespace pcl {

// Header formats.
constexpr int truetype = 15, universal = 16, bitmap = 20;

constexpr int truetype_glyph = 15;  // format and class of a character

// Where the bytes begin that the checksum covers.
constexpr std::size_t summed_in_header = 64, summed_in_character = 4;

// 72 bytes, for a proportional font in Roman-8 whose underline is a tenth of the em deep.
inline string descriptor(int format, PDIfontType font_type, int em)
{
    constexpr std::size_t codes_offset = 36, name_offset = 48;
    string all =
        be16({72}) + bytes({format, font_type, 0, 0}) + be16({0, em, em, 1, roman8, em / 2});
    all.resize(codes_offset);
    all += be16({0, font_type == FONT_TWOBYTE ? 0xfffe : 255});
    all.resize(name_offset);
    return all + "Tiny            " + be16({em, -em / 10, 0}) + bytes({1, 0});
}

// The format is `truetype` or `universal`. Only the latter takes `more_segments`, and has two-byte
// codes with them.
inline string truetype_header(const truetype_font &font, int format = truetype,
                              const string &more_segments = "")
{
    string data = font.global_data();
    if (format == truetype)
        return descriptor(truetype, FONT_PC, font.em) + "GT" + be16({int(data.size())}) + data +
               be16({0xffff, 0});
    return descriptor(universal, more_segments.empty() ? FONT_PC : FONT_TWOBYTE, font.em) +
           segment("GT", data) + more_segments + null_segment;
}

inline string truetype_character(const truetype_font &font, glyph_id id)
{
    string data = font.glyph(id);
    constexpr int continuation = 0, descriptor_size = 2;
    return bytes({truetype_glyph, continuation, descriptor_size, truetype_glyph}) +
           be16({int(data.size()) + 4, id}) + data;
}

inline string bitmap_header(int resolution)
{
    string all = descriptor(bitmap, FONT_PC, 200).substr(0, 64) + be16({resolution, resolution});
    return all.replace(0, 2, be16({int(all.size())}));
}

// The L, with an advance of 20 dots.
inline string bitmap_character()
{
    constexpr int format = 4, continuation = 0, descriptor_size = 14, character_class = 1;
    constexpr int orientation = 0, reserved = 0;
    constexpr int left = 0, top = 4, width = 10, height = 4, quarter_dots = 4 * 20;
    return bytes({format, continuation, descriptor_size, character_class, orientation, reserved}) +
           be16({left, top, width, height, quarter_dots}) + bitmap_rows;
}

// Appends the reserved byte and the checksum.
inline string sealed(const string &data, std::size_t first_summed)
{
    auto first = data.begin() + std::min(first_summed, data.size());
    return data + bytes({0, -std::accumulate(first, data.end(), 0)});
}

inline string send_header(const string &header, int id = 1)
{
    constexpr std::size_t format_offset = 2;
    bool has_checksum = header.size() <= format_offset || header[format_offset] == truetype ||
                        header[format_offset] == universal;
    string data = has_checksum ? sealed(header, summed_in_header) : header;
    return "\033*c" + std::to_string(id) + "D\033)s" + std::to_string(data.size()) + "W" + data;
}

// Only a TrueType character gets a checksum.
inline string send_character(int code, const string &character)
{
    bool has_checksum = character.starts_with(char{truetype_glyph});
    string data = has_checksum ? sealed(character, summed_in_character) : character;
    return "\033*c" + std::to_string(code) + "E\033(s" + std::to_string(data.size()) + "W" + data;
}

inline string job(const string &contents, const string &paper = "A4")
{
    return xl::uel + "@PJL SET PAPER=" + paper + "\n@PJL ENTER LANGUAGE=PCL\n" + contents + xl::uel;
}

}  // namespace pcl

namespace pxl {

using namespace xl;

inline const string name = "Tiny            ";

constexpr int truetype_technology = 1, bitmap_technology = 254;

// What comes before the segments.
inline string header_start(int technology)
{
    constexpr int format = 0, orientation = 0, variety = 0, characters = 300;
    return bytes({format, orientation}) + be16({roman8}) + bytes({technology, variety}) +
           be16({characters});
}

inline string truetype_header(const truetype_font &font, const string &more_segments = "")
{
    return header_start(truetype_technology) + segment("GT", font.global_data()) + more_segments +
           null_segment;
}

// Classes 1 and 2 bring their own metrics: the left bearing and the advance, and class 2 also the
// top bearing.
inline string truetype_character(const truetype_font &font, glyph_id id, int data_class = 0)
{
    string metrics;
    if (data_class >= 1)
        metrics = be16({font.units(shapes[id].left), font.units(shapes[id].advance)});
    if (data_class == 2)
        metrics += be16({0});
    string rest = metrics + be16({id}) + font.glyph(id);
    constexpr int format = 1;
    return bytes({format, data_class}) + be16({int(rest.size()) + 2}) + rest;
}

inline string bitmap_header(int resolution)
{
    return header_start(bitmap_technology) + segment("BR", be16({resolution, resolution})) +
           null_segment;
}

inline string bitmap_character()
{
    constexpr int format = 0, character_class = 0;
    constexpr int left = 0, top = 4, width = 10, height = 4;
    return bytes({format, character_class}) + be16({left, top, width, height}) + bitmap_rows;
}

inline string send_header(const string &data)
{
    return op(BeginFontHeader, text(FontName, name) + u8(FontFormat, 0)) +
           op(ReadFontHeader, u16(FontHeaderLength, data.size())) + embedded(data) +
           op(EndFontHeader);
}

inline string send_character(int code, const string &data)
{
    return op(BeginChar, text(FontName, name)) +
           op(ReadChar, u16(CharCode, code) + u16(CharDataSize, data.size())) + embedded(data) +
           op(EndChar);
}

inline string codes(const std::vector<int> &values)
{
    return array(TextData, XL_UINT16_ARRAY, values.size(), words(values));
}

}  // namespace pxl

}  // namespace font_jobs
