/*
 * Gathers the dots of a page, turns them if asked, and sends them on in strips of up to 256 rows.
 * The caller gets room for each row from begin_row, fills it, and calls end_row. An unturned page
 * needs one strip at a time, sent as soon as it is full; a turned one holds all its strips until
 * the last row, since that may reach into any of them. Quarter turns pass through a tile of 64
 * rows.
 */
#include "common/print/parsers/raster/strip_writer.h"

#include <algorithm>
#include <cstring>

#include "kits/board/cpu.h"

namespace {

constexpr std::uint32_t strip_rows = 256;
constexpr std::uint32_t width_unit = 32;  // so many dots of 1 or 2 bits fill whole words
constexpr std::uint32_t height_unit = 4;  // the colour pipe takes rows in fours
constexpr std::uint32_t tile_rows = 64;   // a cache line of each turned row
constexpr std::uint8_t white = 0xFF;

std::uint32_t round_up(std::uint32_t value, std::uint32_t unit)
{
    return (value + unit - 1) / unit * unit;
}

}  // namespace

// `size` is that of the page after turning, so with a quarter turn the incoming rows are height_
// dots long and there are width_ of them. Turning moves single bytes, so it needs a pixel_bytes of
// 1. A height of 1001 is padded to 1004 and makes four strips, the last with 236 rows.
strip_writer::strip_writer(parser_job &job, print_page_t *page, dot_size size,
                           std::uint32_t pixel_bytes, page_turn turn)
    : job_{job}, page_{page}, turn_{turn}, width_{static_cast<std::uint32_t>(size.width)},
      height_{static_cast<std::uint32_t>(size.height)}, padded_width_{round_up(width_, width_unit)},
      padded_height_{round_up(height_, height_unit)}, pixel_bytes_{pixel_bytes},
      strips_(round_up(padded_height_, strip_rows) / strip_rows)
{
    if (swaps_sides(turn))
        tile_ = print_buffer(tile_rows * height_);
}

std::uint32_t strip_writer::rows_of_strip(std::uint32_t index) const
{
    return std::min(strip_rows, padded_height_ - index * strip_rows);
}

std::uint8_t *strip_writer::strip_row(std::uint32_t y) const
{
    return bytes_of(strips_[y / strip_rows]).data() + y % strip_rows * padded_width_ * pixel_bytes_;
}

bool strip_writer::allocate_strip(std::uint32_t index)
{
    const std::uint32_t rows = rows_of_strip(index);
    strips_[index] = job_.work_buffer(rows * padded_width_ * pixel_bytes_);
    if (!strips_[index])
        return false;
    const std::uint32_t first = index * strip_rows;
    for (std::uint32_t y = first; y < first + rows; ++y) {
        // Only the padding is painted: the right end of each real row, and the whole of the rows
        // below height_. The dots of the page itself are left to the caller's rows.
        std::uint32_t used = y < height_ ? width_ : 0;
        std::memset(strip_row(y) + used * pixel_bytes_, white,
                    (padded_width_ - used) * pixel_bytes_);
    }
    return true;
}

bool strip_writer::allocate_all_strips()
{
    for (std::uint32_t index = 0; index < strips_.size(); ++index) {
        cpu_relax();
        if (!allocate_strip(index))
            return false;
    }
    return true;
}

// Returns nullptr when there is no memory for a strip. The row counts only once end_row is called.
std::uint8_t *strip_writer::begin_row()
{
    cpu_relax();
    if (turn_ == page_turn::none) {
        if (rows_done_ % strip_rows == 0 && !allocate_strip(rows_done_ / strip_rows))
            return nullptr;
        return strip_row(rows_done_);
    }
    // The first row of a turned page may belong in the last strip, or in a column through all of
    // them.
    if (rows_done_ == 0 && !allocate_all_strips())
        return nullptr;
    if (turn_ == page_turn::half)
        return strip_row(height_ - 1 - rows_done_);
    // The tile is used again after every 64 rows, when end_row has turned them.
    return bytes_of(tile_).data() + rows_done_ % tile_rows * height_;
}

void strip_writer::end_row()
{
    std::uint32_t row = rows_done_++;
    // With a quarter turn the incoming rows become columns, so there are as many as the page is
    // wide.
    bool is_last = rows_done_ == (swaps_sides(turn_) ? width_ : height_);
    if (turn_ == page_turn::none) {
        if (is_last || rows_done_ % strip_rows == 0)
            send_strip(row / strip_rows);
        return;
    }
    if (turn_ == page_turn::half) {
        std::uint8_t *dots = strip_row(height_ - 1 - row);
        // The row already lies at the mirrored height; reversing its dots completes the half turn.
        std::reverse(dots, dots + width_);
    } else if (is_last || rows_done_ % tile_rows == 0) {
        // The last tile may be partly filled: a width of 100 gives tiles of 64 and 36 rows.
        turn_tile(row % tile_rows + 1);
    }
    if (is_last) {
        for (std::uint32_t index = 0; index < strips_.size(); ++index)
            send_strip(index);
    }
}

// The tile's rows become columns: from the right when turning clockwise, else from the left.
void strip_writer::turn_tile(std::uint32_t rows)
{
    const bool is_clockwise = turn_ == page_turn::clockwise;
    const std::uint32_t length = height_;
    // rows_done_ already includes this tile. At a width of 100, clockwise tiles start at columns
    // 36 and 0, the others at 0 and 64.
    const std::uint32_t left = is_clockwise ? width_ - rows_done_ : rows_done_ - rows;
    const std::ptrdiff_t step = is_clockwise ? -std::ptrdiff_t{length} : length;
    // Clockwise, the newest row of the tile is the leftmost column, so the copy starts there and
    // steps back through the tile.
    const std::uint8_t *leftmost =
        bytes_of(tile_).data() + (is_clockwise ? (rows - 1) * length : 0);
    for (std::uint32_t x = 0; x < length; ++x) {
        // Clockwise, the first dot of a row goes to the top of its column, otherwise to the
        // bottom.
        std::uint8_t *dots = strip_row(is_clockwise ? x : length - 1 - x) + left;
        for (std::ptrdiff_t i = 0; i < rows; ++i)
            dots[i] = leftmost[x + i * step];
    }
}

void strip_writer::send_strip(std::uint32_t index)
{
    // Read before release() below empties the strip's owner. From then on the buffer belongs to
    // the page data, and the strip must not be touched again.
    auto size = static_cast<std::uint32_t>(strips_[index]->datalen);
    print_plane_send_data(page_, COLOR_BLACK,
                          {.bits_per_row = padded_width_ * 8 * pixel_bytes_,
                           .rows = rows_of_strip(index),
                           .bits_per_pixel = 8 * pixel_bytes_},
                          {.buffer = strips_[index].release(),
                           .bytes = size,
                           .type = pixel_bytes_ == 1 ? GREY_LUMINANCE : PACKED_RGB,
                           .is_last = index + 1 == strips_.size()});
}
