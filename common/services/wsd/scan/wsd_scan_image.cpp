#include "common/services/wsd/scan/wsd_scan_image.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/base/memory/memory.h"
#include "common/scan/client/page_queue.h"
#include "common/services/wsd/wsd_log.h"

namespace {

constexpr std::uint8_t white = 0xFF, white_from = 127;
constexpr std::uint32_t white_piece_bytes = 64 * 1024;

constexpr struct {
    std::uint32_t bits_per_pixel, palette_entries;
} depths[] = {{1, 2}, {8, 256}, {24, 0}};  // by wsd_scan_color

struct [[gnu::packed]] bitmap_header {
    char signature[2] = {'B', 'M'};
    std::uint32_t file_size;
    std::uint32_t reserved = 0;
    std::uint32_t data_offset;

    std::uint32_t info_size = 40;
    std::int32_t width;
    std::int32_t height;  // negative: the top row comes first
    std::uint16_t planes = 1;
    std::uint16_t bits_per_pixel;
    std::uint32_t compression = 0;
    std::uint32_t data_size;
    std::uint32_t x_pixels_per_metre, y_pixels_per_metre;
    std::uint32_t palette_entries, important_entries;
};
static_assert(sizeof(bitmap_header) == 54);

struct palette_entry {
    std::uint8_t blue, green, red, reserved;
};

std::uint32_t data_offset(wsd_scan_color color)
{
    return sizeof(bitmap_header) + depths[color].palette_entries * sizeof(palette_entry);
}

bitmap_header dib_create_header(const wsd_image_params &params)
{
    const auto &[bits_per_pixel, palette_entries] = depths[params.color];
    std::uint32_t pixels_per_metre = params.dpi * 5000 / 127;  // an inch is 0.0254 m
    return {.file_size = params.file_size(),
            .data_offset = data_offset(params.color),
            .width = static_cast<std::int32_t>(params.pixels_per_line),
            .height = -static_cast<std::int32_t>(params.lines),
            .bits_per_pixel = static_cast<std::uint16_t>(bits_per_pixel),
            .data_size = params.bytes_per_line() * params.lines,
            .x_pixels_per_metre = pixels_per_metre,
            .y_pixels_per_metre = pixels_per_metre,
            .palette_entries = palette_entries,
            .important_entries = palette_entries};
}

// Null when memory is short.
mem_owner<void> new_white(std::uint32_t length)
{
    mem_owner<void> bytes{mem_malloc(length)};
    if (bytes)
        std::memset(bytes.get(), white, length);
    return bytes;
}

// Eight grey pixels become one byte, with the first one in its highest bit. The line is white
// before.
void wsd_scan_pack_mono_row(const std::uint8_t *row, std::uint32_t pixels, std::uint8_t *line)
{
    for (std::uint32_t i = 0; i < pixels; ++i) {
        if (row[i] < white_from)
            line[i / 8] &= static_cast<std::uint8_t>(~(0x80 >> i % 8));
    }
}

}  // namespace

std::uint32_t wsd_image_params::bytes_per_line() const
{
    return (pixels_per_line * depths[color].bits_per_pixel + 31) / 32 * 4;
}

std::uint32_t wsd_image_params::file_size() const
{
    return data_offset(color) + bytes_per_line() * lines;
}

wsd_image_params get_image_params(const wsd_scan_ticket &ticket)
{
    using element = wsd_scan_element;
    const int dpi = ticket[element::x_resolution];  // both ways
    auto pixels = [&](element length, element scaling) {
        return static_cast<std::uint32_t>(ticket[length] * dpi / 1000 * ticket[scaling] / 100);
    };
    return {.pixels_per_line = pixels(element::region_width, element::scaling_width),
            .lines = pixels(element::region_height, element::scaling_height),
            .color = static_cast<wsd_scan_color>(ticket[element::color]),
            .dpi = static_cast<std::uint32_t>(dpi)};
}

void wsd_scan_image::begin_job(page_queue &pages, const wsd_image_params &params,
                               const scan_page_size &size)
{
    pages_ = &pages;
    params_ = params;
    size_ = size;
}

bool wsd_scan_image::begin_page()
{
    lines_done_ = 0;
    bitmap_header header = dib_create_header(params_);
    if (!pages_->put_copy(&header, sizeof header))
        return false;
    std::uint32_t entries = depths[params_.color].palette_entries;
    if (entries == 0)
        return true;
    palette_entry palette[256];
    for (std::uint32_t i = 0; i < entries; ++i) {
        auto level = static_cast<std::uint8_t>(i * 255 / (entries - 1));
        palette[i] = {level, level, level, 0};
    }
    return pages_->put_copy(palette, entries * sizeof(palette_entry));
}

bool wsd_scan_image::add_rows(const scan_rows &rows)
{
    mem_owner<void> data{rows.data};
    std::uint32_t count = std::min(rows.rows, params_.lines - lines_done_);
    if (count < rows.rows)
        WSD_LOG(LOG_INFO, "WSD-SCAN: %s: Clipping off %u lines\n", __func__, rows.rows - count);
    if (count == 0)
        return true;
    if (params_.color == wsd_black_and_white || params_.bytes_per_line() != size_.bytes_per_row())
        data = convert(rows.data, count);
    lines_done_ += count;
    return pages_->put(std::move(data), count * params_.bytes_per_line());
}

// Null when memory is short.
mem_owner<void> wsd_scan_image::convert(const std::uint8_t *rows, std::uint32_t count) const
{
    std::uint32_t bytes_per_line = params_.bytes_per_line();
    mem_owner<void> lines = new_white(count * bytes_per_line);
    if (!lines)
        return lines;
    auto *line = static_cast<std::uint8_t *>(lines.get());
    for (std::uint32_t i = 0; i < count; ++i) {
        if (params_.color == wsd_black_and_white)
            wsd_scan_pack_mono_row(rows, params_.pixels_per_line, line);
        else
            std::memcpy(line, rows, std::min(bytes_per_line, size_.bytes_per_row()));
        rows += size_.bytes_per_row();
        line += bytes_per_line;
    }
    return lines;
}

bool wsd_scan_image::end_page()
{
    if (lines_done_ < params_.lines)
        WSD_LOG(LOG_INFO, "WSD-SCAN: %s: Padding %u lines\n", __func__,
                params_.lines - lines_done_);
    std::uint32_t left = (params_.lines - lines_done_) * params_.bytes_per_line();
    while (left > 0) {
        std::uint32_t length = std::min(left, white_piece_bytes);
        if (!pages_->put(new_white(length), length))
            return false;
        left -= length;
    }
    return pages_->end_page();
}
