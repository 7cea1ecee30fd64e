/*
 * Scales a window of a grey image while holding just two source rows, already scaled across. The
 * constructor works out the columns once; positions down the page follow from the number of rows
 * taken. For each source row in order, the caller asks needs_row, calls add_row, then take_row for
 * as long as has_row says so.
 */
#include "common/print/parsers/raster/row_scaler.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int weight_bits = 8;
constexpr std::int64_t whole = 1 << weight_bits;

std::uint8_t mix(std::uint8_t first, std::uint8_t second, std::uint32_t weight)
{
    // Half of the whole rounds to nearest. The largest sum, 255 * 256 + 128 = 65408, still fits in
    // 16 bits.
    auto sum = static_cast<std::uint16_t>(first * (whole - weight) + second * weight + whole / 2);
    return static_cast<std::uint8_t>(sum >> weight_bits);
}

}  // namespace

row_scaler::row_scaler(dot_size source, dot_size scaled, dot_rect window)
    : source_{source}, scaled_{scaled}, window_{window},
      columns_{print_buffer(window.width * sizeof(position))}, rows_{print_buffer(2 * window.width)}
{
    auto *columns = static_cast<position *>(columns_->data);
    for (std::int64_t x = 0; x < window.width; ++x)
        columns[x] = position_of(window.left + x, source.width, scaled.width);
}

row_scaler::position row_scaler::position_of(std::int64_t dot, std::int64_t pixels,
                                             std::int64_t dots)
{
    // With 2 pixels for 3 dots, the dots come to -43, 128 and 298 in 256ths of a pixel. Clamped to
    // 0 to 256, they are pixel 0, an even mix of both, and pixel 1.
    std::int64_t at = dots == 2 * pixels ? dot / 2 * whole
                                         : (2 * dot + 1) * pixels * whole / (2 * dots) - whole / 2;
    // The upper limit gives the last pixel a weight of 0, so last_pixel() never points beyond the
    // image.
    at = std::clamp<std::int64_t>(at, 0, (pixels - 1) * whole);
    return {static_cast<std::uint32_t>(at / whole), static_cast<std::uint32_t>(at % whole)};
}

row_scaler::position row_scaler::next_position() const
{
    return position_of(window_.top + rows_taken_, source_.height, scaled_.height);
}

std::uint8_t *row_scaler::stored_row(std::int64_t y) const
{
    // Neighbouring rows use different halves of the buffer, and each row overwrites the one two
    // before it. Ready rows must therefore be taken before the next is added.
    return bytes_of(rows_).data() + y % 2 * window_.width;
}

bool row_scaler::needs_row(std::int64_t y) const
{
    return rows_taken_ < window_.height && y >= next_position().pixel;
}

void row_scaler::add_row(std::int64_t y, const std::uint8_t *pixels)
{
    newest_row_ = y;
    std::uint8_t *dots = stored_row(y);
    const std::int64_t count = window_.width;
    if (source_.width == scaled_.width) {
        std::memcpy(dots, pixels + window_.left, count);
        return;
    }
    const auto *columns = static_cast<const position *>(columns_->data);
    for (std::int64_t x = 0; x < count; ++x) {
        position at = columns[x];
        dots[x] = mix(pixels[at.pixel], pixels[at.last_pixel()], at.weight);
    }
}

bool row_scaler::has_row() const
{
    // At weight 0 the pixel's own row is enough, so the bottom rows don't wait for a source row
    // that doesn't exist.
    return rows_taken_ < window_.height && next_position().last_pixel() <= newest_row_;
}

void row_scaler::take_row(std::uint8_t *dots)
{
    // Must be read before the count goes up, as the position depends on it.
    position at = next_position();
    ++rows_taken_;
    const std::uint8_t *upper = stored_row(at.pixel);
    const std::uint8_t *lower = stored_row(at.last_pixel());
    const std::int64_t count = window_.width;
    if (at.weight == 0) {
        std::memcpy(dots, upper, count);
        return;
    }
    for (std::int64_t x = 0; x < count; ++x)
        dots[x] = mix(upper[x], lower[x], at.weight);
}
