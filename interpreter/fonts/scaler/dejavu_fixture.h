// dejavu_fixture.h: DejaVu Sans, cut into the pieces in which a job downloads a TrueType font.
#pragma once

#include <fstream>
#include <iterator>
#include <string>

#include "interpreter/fonts/scaler/truetype.h"

namespace dejavu {

inline std::string be16(int value)
{
    return {char(value >> 8), char(value)};
}

inline std::string be32(std::size_t value)
{
    return be16(value >> 16) + be16(value);
}

inline const std::string &file()
{
    static std::ifstream in{"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", std::ios::binary};
    static const std::string bytes{std::istreambuf_iterator{in}, {}};
    return bytes;
}

inline TTtables tables()
{
    return *TTreadTables(as_byte_span(file()));
}

// DejaVu's glyph for a printing character of Latin-1.
constexpr int glyph_of(int code)
{
    return code - (code < 160 ? 29 : 62);
}

// The data of a "GT" segment.
inline std::string global_data(std::initializer_list<const char *> tags = {"head", "hhea", "hmtx"})
{
    std::string directory = be32(0x10000) + be16(tags.size()) + std::string(6, 0), bodies;
    for (const char *tag : tags) {
        byte_reader entry = readerAt(as_byte_span(file()), file().find(tag) + 8);
        std::size_t offset = entry.be32(), length = entry.be32();
        directory += tag + be32(0) + be32(12 + 16 * tags.size() + bodies.size()) + be32(length);
        bodies += file().substr(offset, length);
    }
    return directory + bodies;
}

// A segment of a PCL XL font, or of a PCL 5 font with header format 16.
inline std::string segment(std::string_view name, std::string_view data)
{
    return std::string{name} + be32(data.size()) + std::string{data};
}

inline const std::string null_segment = segment("\xff\xff", "");

// The descriptor of a PCL font of header format 16, bound to Latin-1. See font_headers.cpp.
inline std::string pcl_descriptor()
{
    constexpr int latin_1 = 14, advance = 651, em = 2048;
    std::string header(72, 0);
    header.replace(0, 4, be16(72) + "\x10\x02");                  // size, format and type
    header.replace(13, 5, "\1" + be16(latin_1) + be16(advance));  // it is proportional
    header.replace(36, 4, be16(0) + be16(255));                   // the codes
    header.replace(48, 18, "Downloaded      " + be16(em));
    return header;
}

inline std::string outline_of(int glyph)
{
    return std::string{as_text(tables().outline(glyph))};
}

// Format, continuation, descriptor size and class; the glyph; a reserved byte and the checksum.
inline std::string pcl_character(int glyph)
{
    std::string outline = outline_of(glyph);
    std::string data = be16(outline.size() + 4) + be16(glyph) + outline;
    char checksum = 0;
    for (char byte : data)
        checksum -= byte;
    return std::string{15, 0, 2, 15} + data + std::string{0, checksum};
}

// Format, class and size; the glyph. Class 1 brings its own metrics.
inline std::string xl_character(int glyph, int character_class = 0)
{
    TTmetrics metrics = tables().metrics(glyph);
    std::string data = character_class ? be16(metrics.leftBearing) + be16(metrics.advance) : "";
    data += be16(glyph) + outline_of(glyph);
    return std::string{1, char(character_class)} + be16(data.size() + 2) + data;
}

}  // namespace dejavu
