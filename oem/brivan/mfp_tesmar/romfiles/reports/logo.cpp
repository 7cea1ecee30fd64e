// logo.cpp: the maker's mark: three slanted sheets and the name, as an image of one bit a dot.
#include "common/print/reports/writer/frame.h"
#include "common/system/platform/product.h"
#include "oem/brivan/mfp_tesmar/romfiles/reports/artwork.h"
#include "oem/brivan/mfp_tesmar/romfiles/reports/typeface.h"

namespace {

constexpr ipage_point corner = {3496, 394};
constexpr int width = ipage_right - corner.x, height = 130;
constexpr int row_bytes = (width + 31) / 32 * 4;

const std::string_view name = product.maker;
constexpr unsigned name_size = 164;  // dots in an em
constexpr int baseline = 125;

constexpr int sheets = 3, sheet_width = 150, sheet_height = 30, sheet_pitch = 45;
constexpr int gap_before_name = 70;

struct picture {
    // All white at first. A row is a whole number of 32-bit words.
    std::vector<std::uint8_t> rows = std::vector<std::uint8_t>(row_bytes * height, 0xFF);

    void blacken(int x, int y)
    {
        if (x >= 0 && x < width && y >= 0 && y < height)
            rows[y * row_bytes + x / 8] &= static_cast<std::uint8_t>(~(0x80 >> x % 8));
    }
};

void draw_glyph(picture &logo, int x, const FT_GlyphSlotRec &glyph)
{
    const FT_Bitmap &bits = glyph.bitmap;
    for (int row = 0; row < static_cast<int>(bits.rows); ++row) {
        for (int dot = 0; dot < static_cast<int>(bits.width); ++dot) {
            if (bits.buffer[row * bits.pitch + dot / 8] & 0x80 >> dot % 8)
                logo.blacken(x + glyph.bitmap_left + dot, baseline - glyph.bitmap_top + row);
        }
    }
}

// From the right edge to the left. Returns the x at which the name begins.
int draw_name(picture &logo)
{
    typeface face{bold_sans_path};
    int x = width;
    for (auto letter = name.rbegin(); letter != name.rend(); ++letter) {
        x -= static_cast<int>(face.advance(*letter) * name_size);
        draw_glyph(logo, x, face.render(*letter, name_size));
    }
    return x;
}

void draw_sheets(picture &logo, int left)
{
    // Each row lies a third of a dot farther to the right than the one below.
    for (int rise = 0; rise < sheets * sheet_pitch; ++rise) {
        if (rise % sheet_pitch >= sheet_height)
            continue;  // between two sheets
        for (int dot = 0; dot < sheet_width; ++dot)
            logo.blacken(left + rise / 3 + dot, baseline - 1 - rise);
    }
}

}  // namespace

void write_logo(ipage_writer &writer)
{
    picture logo;
    int name_left = draw_name(logo);
    draw_sheets(logo, name_left - gap_before_name - sheet_width);
    ipage_put_op(writer, xl_op::SetClipToPage);
    ipage_put_image(writer, corner.x, corner.y,
                    {.color_mapping = xl_direct_pixel,
                     .color_depth = xl_1_bit,
                     .source_width = width,
                     .source_height = height,
                     .destination_width = width,
                     .destination_height = height},
                    logo.rows);
}
