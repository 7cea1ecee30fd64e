// page_feeder.h: prints an image that a parser decodes row by row: scales, turns and clips it as
// its layout says, and feeds it to the image generator, which halftones it.
//
//     page_feeder feeder{job, job.new_page(), pixel_format::grey, size, layout};
//     for (each row, from the top)
//         if (!decode(row) || !feeder.add_row(row))
//             return false;
//     feeder.finish();
//
// A page that isn't finished isn't printed. RGB goes to the generator as it is; only where it has
// to be scaled or turned is it made grey here, with the same weights.
#pragma once

#include "common/print/parsers/raster/row_scaler.h"
#include "common/print/parsers/raster/strip_writer.h"

enum class pixel_format : std::uint8_t {
    black_bit,  // 1 is black; the first pixel is the highest bit
    white_bit,  // the same, but 1 is white
    black,      // 8 bits, 0 is white
    grey,       // 8 bits, 0 is black
    rgb,
};

constexpr std::uint32_t bits_per_pixel(pixel_format format)
{
    if (format == pixel_format::black_bit || format == pixel_format::white_bit)
        return 1;
    return format == pixel_format::rgb ? 24 : 8;
}

// An image has at most so many pixels in each direction.
constexpr std::int64_t page_feeder_most_pixels = 65535;

class page_feeder {
public:
    // Starts the page. `size` is in pixels, before the turn. Some of the image must be visible.
    page_feeder(parser_job &job, page_owner page, pixel_format format, dot_size size,
                const page_layout &layout);

    // Returns false when the job was cancelled.
    bool add_row(const std::uint8_t *pixels);
    // After all rows.
    void finish();

private:
    void start_page(const page_layout &layout);
    bool add_rgb_row(std::int64_t y, const std::uint8_t *pixels);
    const std::uint8_t *as_grey(const std::uint8_t *pixels);

    page_owner page_;
    pixel_format format_;
    dot_size size_;
    dot_size scaled_;  // before the turn
    dot_rect window_;  // the visible part of that
    bool keeps_rgb_;
    row_scaler scaler_;
    strip_writer strips_;
    buffer_owner grey_row_;
    std::int64_t rows_added_ = 0;
};
