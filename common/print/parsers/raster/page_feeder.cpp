/*
 * Takes decoded rows from the top, makes them grey unless RGB can pass unchanged, scales them and
 * writes the visible part into strips for the generator. The scaler works in the image's own
 * direction, so the layout's turned rectangles are turned back first, and the strip writer is
 * given the turn. The constructor starts the page and its black plane. After that rows must come
 * in order, because they are only counted, and finish() closes plane and page.
 */
#include "common/print/parsers/raster/page_feeder.h"

#include <array>
#include <cstring>

#include "common/pages/modes/print_tables.h"

namespace {

constexpr std::uint32_t rgb_bytes = 3;
constexpr std::uint32_t halftone_bits = 2;

// For each byte of a 1-bit row, its eight pixels: 0xFF for a set bit.
constexpr auto widened_bits = [] {
    // The highest bit is the leftmost pixel: 0xA0 becomes FF 00 FF and five zeros.
    std::array<std::array<std::uint8_t, 8>, 256> table{};
    for (unsigned byte = 0; byte < table.size(); ++byte) {
        for (unsigned bit = 0; bit < 8; ++bit)
            table[byte][bit] = (byte << bit & 0x80) != 0 ? 0xFF : 0;
    }
    return table;
}();

dot_size unturned_size(const page_layout &layout)
{
    const dot_rect &image = layout.image;
    return swaps_sides(layout.turn) ? dot_size{image.height, image.width}
                                    : dot_size{image.width, image.height};
}

page_turn opposite(page_turn turn)
{
    // No turn and a half turn undo themselves; only the quarter turns have to change places.
    if (!swaps_sides(turn))
        return turn;
    return turn == page_turn::clockwise ? page_turn::counterclockwise : page_turn::clockwise;
}

dot_rect unturned_window(const page_layout &layout)
{
    // From paper positions to positions within the turned image, and from there back to the
    // unturned one. If the top 100 rows of a 400 by 600 image are visible after a clockwise turn,
    // the window is the left 100 columns of the unturned 600 by 400 image.
    dot_rect window = layout.visible();
    window.left -= layout.image.left;
    window.top -= layout.image.top;
    return turned(window, {layout.image.width, layout.image.height}, opposite(layout.turn));
}

}  // namespace

page_feeder::page_feeder(parser_job &job, page_owner page, pixel_format format, dot_size size,
                         const page_layout &layout)
    : page_{std::move(page)}, format_{format}, size_{size}, scaled_{unturned_size(layout)},
      window_{unturned_window(layout)},
      keeps_rgb_{format == pixel_format::rgb && layout.turn == page_turn::none &&
                 size.width == scaled_.width && size.height == scaled_.height},
      scaler_{size, scaled_, window_}, strips_{job,
                                               page_.get(),
                                               {layout.visible().width, layout.visible().height},
                                               keeps_rgb_ ? rgb_bytes : 1,
                                               layout.turn},
      grey_row_{print_buffer(size.width + 7)}  // 1-bit rows are widened in whole bytes
{
    // This needs the padded sizes of `strips_`. The members before it depend on their order of
    // declaration too: `page_` has taken the page before `strips_` asks for it, and `keeps_rgb_`
    // decides the bytes per pixel.
    start_page(layout);
}

// The page's record describes what comes out of the generator.
void page_feeder::start_page(const page_layout &layout)
{
    dot_rect visible = layout.visible();
    PAGE_DATA &data = print_page_data(page_.get());
    data.media_size = layout.paper.size;
    data.paper = layout.paper.dims;
    data.left = static_cast<std::uint32_t>(visible.left);
    data.top = static_cast<std::uint32_t>(visible.top);
    data.image_width = strips_.padded_width();
    data.VIDEO_BPP = halftone_bits;
    data.RASTER_X = strips_.padded_width() * halftone_bits;
    data.RASTER_Y = strips_.padded_height();
    print_page_start(page_.get());
    print_plane_start(page_.get(), COLOR_BLACK);
}

const std::uint8_t *page_feeder::as_grey(const std::uint8_t *pixels)
{
    // The result is either the caller's own row or `grey_row_`, which the next call overwrites.
    std::uint8_t *grey = bytes_of(grey_row_).data();
    const std::int64_t width = size_.width;
    switch (format_) {
    case pixel_format::grey:
        return pixels;
    case pixel_format::black:
        for (std::int64_t x = 0; x < width; ++x)
            grey[x] = static_cast<std::uint8_t>(~pixels[x]);
        break;
    case pixel_format::rgb:
        for (std::int64_t x = 0; x < width; ++x, pixels += rgb_bytes)
            grey[x] = luminance_of(pixels[0], pixels[1], pixels[2]);
        break;
    case pixel_format::black_bit:
    case pixel_format::white_bit:
        // The table makes set bits white, so rows where 1 is black are inverted first: 0x80
        // becomes 0x7F, one black pixel and seven white ones.
        const std::uint8_t inverse = format_ == pixel_format::black_bit ? 0xFF : 0;
        for (std::int64_t x = 0; x < width; x += 8)
            std::memcpy(grey + x, widened_bits[pixels[x / 8] ^ inverse].data(), 8);
        break;
    }
    return grey;
}

bool page_feeder::add_rgb_row(std::int64_t y, const std::uint8_t *pixels)
{
    // Rows above and below the window are dropped, which is no failure. Nothing is scaled or
    // turned here, so source and window positions are the same.
    if (y < window_.top || y >= window_.top + window_.height)
        return true;
    std::uint8_t *row = strips_.begin_row();
    if (!row)
        return false;
    std::memcpy(row, pixels + window_.left * rgb_bytes, window_.width * rgb_bytes);
    strips_.end_row();
    return true;
}

bool page_feeder::add_row(const std::uint8_t *pixels)
{
    // Rows that the scaler doesn't need are counted too, or the later ones would land in the wrong
    // place.
    std::int64_t y = rows_added_++;
    if (keeps_rgb_)
        return add_rgb_row(y, pixels);
    if (scaler_.needs_row(y))
        scaler_.add_row(y, as_grey(pixels));
    // One source row can complete no row, one or several: none when reducing, several when
    // enlarging. All that are ready go out before the next source row is added.
    while (scaler_.has_row()) {
        std::uint8_t *row = strips_.begin_row();
        if (!row)
            return false;
        scaler_.take_row(row);
        strips_.end_row();
    }
    return true;
}

void page_feeder::finish()
{
    print_plane_end(page_.get(), COLOR_BLACK);
    print_page_end(page_.get());
}
