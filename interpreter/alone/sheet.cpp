/*
 * Draws a page onto a sheet of paper and writes it as a grey PNG, row by row. write_sheet() owns
 * the file, the row buffer and the libpng structures; encode() sends the rows that paper_row()
 * lays out. An error in libpng jumps back into encode(), which returns false, so the cleanup in
 * write_sheet() runs either way.
 */
#include "interpreter/alone/sheet.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <png.h>

namespace {

int paper_height(const PageOutputDescription &description)
{
    return description.lines + 2 * description.topMargin;
}

png_uint_32 dots_per_metre(int dots_per_inch)
{
    // An inch is 254 / 10000 m, and 127 rounds to the nearest: 600 dots per inch give 6000127 /
    // 254 = 23622.
    return (dots_per_inch * 10000 + 127) / 254;
}

// Row y of the paper, packed as the page is.
void paper_row(const interpreter_page &page, int y, std::vector<std::uint8_t> &row)
{
    const PageOutputDescription &description = page.description;
    std::ranges::fill(row, 0);
    std::size_t line_bytes = description.pixelsPerLine * description.bitsPerPixel / 8;
    int line = y - description.topMargin;
    // Rows in the margins, or past the last whole line in `pixels`, stay white.
    if (line < 0 || (line + 1) * line_bytes > page.pixels.size())
        return;
    const std::uint8_t *bytes = page.pixels.data() + line * line_bytes;
    std::size_t margin_bits = description.leftMargin * description.bitsPerPixel;
    unsigned window = 0;  // the bytes read last, since the margin may end within a byte
    for (std::size_t i = 0; i < line_bytes && margin_bits / 8 + i < row.size(); ++i) {
        window = window << 8 | bytes[i];
        // With a margin of 3 bits, the bytes FF 00 become 1F E0: the low 3 bits of one byte move
        // into the next.
        row[margin_bits / 8 + i] = static_cast<std::uint8_t>(window >> margin_bits % 8);
    }
}

// Returns false when libpng gives up. It jumps, so no object with a destructor may live here.
bool encode(png_structp png, png_infop info, const interpreter_page &page, std::FILE *file,
            std::vector<std::uint8_t> &row)
{
    if (setjmp(png_jmpbuf(png)))
        return false;
    const PageOutputDescription &description = page.description;
    png_init_io(png, file);
    png_set_compression_level(png, 1);
    png_set_filter(png, PNG_FILTER_TYPE_BASE, PNG_FILTER_NONE);
    png_set_IHDR(png, info, description.paperWidth, paper_height(description),
                 description.bitsPerPixel, PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_pHYs(png, info, dots_per_metre(description.xResolution),
                 dots_per_metre(description.yResolution), PNG_RESOLUTION_METER);
    png_write_info(png, info);
    png_set_invert_mono(png);  // in a PNG, 0 is black
    for (int y = 0; y < paper_height(description); ++y) {
        paper_row(page, y, row);
        png_write_row(png, row.data());
    }
    png_write_end(png, info);
    return true;
}

}  // namespace

bool write_sheet(const std::filesystem::path &path, const interpreter_page &page)
{
    std::FILE *file = std::fopen(path.c_str(), "wbe");
    if (!file)
        return false;
    const PageOutputDescription &description = page.description;
    // Allocated here, since a jump out of libpng would skip its destructor in encode().
    std::vector<std::uint8_t> row((description.paperWidth * description.bitsPerPixel + 7) / 8);
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    bool is_encoded = info && encode(png, info, page, file, row);
    png_destroy_write_struct(&png, &info);
    // fclose() stands first so that it runs after a failed encoding, too. It also reports buffered
    // data that couldn't be written.
    return std::fclose(file) == 0 && is_encoded;
}
