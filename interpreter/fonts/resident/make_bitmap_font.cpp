// A program of the build: renders the resident bitmap font, 16.67 characters an inch at 600 dpi.
//
//     make_bitmap_font CHARACTERS OUTPUT FACE
//
// CHARACTERS lists Unicode values in decimal. interpreter/fonts/files/bitmap_files.cpp describes
// the file.
#include <ft2build.h>
#include FT_FREETYPE_H

#include <fstream>
#include <iostream>
#include <iterator>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "interpreter/fonts/files/built_in_format.h"

namespace {

constexpr int resolution = 600;
constexpr int advance = 36;          // dots
constexpr int height = 72533;        // 8.5 points, in 1/1024 dot
constexpr int em_x = 60, em_y = 66;  // the face's advance is 0.6 em; it is drawn a tenth taller
constexpr int baseline = 52;
constexpr int underline_position = -10;

void write_header(byte_writer &out, int characters)
{
    out.text("PFNT");
    out.u8(BUILT_IN_DERIVABLE | BUILT_IN_INTERNAL_SET);
    out.u8(0);
    out.u8(BUILT_IN_FONT_TYPE);
    out.text("Line Printer");
    out.fill(9);
    out.le16(characters);
    out.fill(8);  // symbol set, typeface, weight, orientation and style
    out.le16(resolution);
    out.le16(resolution);
    out.le16(advance * 4);  // the pitch in quarter dots, without an extension
    out.fill(2);
    out.le16(height >> 8);  // in quarter dots; the extension has the rest
    out.le16(height & 0xff);
    out.le16(baseline);
    out.u8(underline_position);
    out.fill(7);
}

void write_character(byte_writer &entries, byte_writer &bitmaps, FT_GlyphSlot glyph)
{
    const FT_Bitmap &bitmap = glyph->bitmap;
    entries.u8(glyph->bitmap_left);
    entries.u8(glyph->bitmap_top - 1);  // the baseline is the bottom row
    entries.u8(bitmap.width);
    entries.u8(bitmap.rows);
    entries.le32(advance);
    entries.le32(bitmaps.size() / 4);

    std::size_t row_bytes = (bitmap.width + 7) / 8;
    for (unsigned y = 0; y < bitmap.rows; ++y) {
        bitmaps.bytes({bitmap.buffer + y * bitmap.pitch, row_bytes});
        bitmaps.fill(-row_bytes % 4);  // up to a multiple of four bytes
    }
}

}  // namespace

int main(int argc, char *argv[])
{
    FT_Library library;
    FT_Face face;
    if (argc != 4 || FT_Init_FreeType(&library) || FT_New_Face(library, argv[3], 0, &face) ||
        FT_Set_Pixel_Sizes(face, em_x, em_y)) {
        std::cerr << "usage: make_bitmap_font CHARACTERS OUTPUT FACE\n";
        return 1;
    }
    std::ifstream list{argv[1]};
    std::vector<int> characters(std::istream_iterator<int>{list}, {});

    std::vector<std::uint8_t> head_buffer(1 << 16), bitmap_buffer(1 << 18);
    byte_writer head{head_buffer}, bitmaps{bitmap_buffer};
    write_header(head, characters.size());
    for (int character : characters) {
        if (!FT_Get_Char_Index(face, character))
            character = ' ';
        if (FT_Load_Char(face, character, FT_LOAD_RENDER | FT_LOAD_TARGET_MONO))
            return 1;
        write_character(head, bitmaps, face->glyph);
    }
    FT_Done_FreeType(library);

    std::ofstream out{argv[2], std::ios::binary};
    out << as_text(head.written()) << as_text(bitmaps.written()) << std::flush;
    return head.failed() || bitmaps.failed() || !out;
}
