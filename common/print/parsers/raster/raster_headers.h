// raster_headers.h: the page headers of URF, and of PWG and CUPS raster.
//
// URF is "UNIRAST", a zero and the number of pages (0: not known), big-endian. Each page has 32
// bytes of header: bits a pixel, colour space, 10 bytes of no use here, then width, height and
// resolution in 32 bits each.
//
// CUPS raster is a signature, which tells the byte order and whether rows are compressed. Each page
// has 1796 bytes of header. PWG raster is its big-endian, compressed form.
#pragma once

#include <optional>

#include "common/print/parsers/raster/page_feeder.h"

constexpr std::size_t urf_header_size = 32;
constexpr std::size_t cups_header_size = 1796;

// Where the fields of a CUPS raster header lie, with 32 bits each.
namespace cups_field {
enum offset : std::size_t {
    collate = 264,
    dpi_x = 276,
    dpi_y = 280,
    copies = 340,
    width = 372,
    height = 376,
    bits_per_pixel = 388,
    bytes_per_row = 392,
    color_order = 396,  // 0: the colours of a pixel lie together
    color_space = 400,
    // Floating-point numbers, in points; the image's edges count from the lower left corner.
    page_width = 428,
    page_height = 432,
    image_left = 436,
    image_top = 448,
};
}  // namespace cups_field

// The colour spaces that can be printed.
enum urf_color_space : std::uint8_t {
    urf_sgray = 0,
    urf_srgb = 1,
    urf_adobe_rgb = 3,
    urf_device_gray = 4,
    urf_device_rgb = 5,
};
enum cups_color_space : std::uint32_t {
    cups_white = 0,  // grey; 0 is black
    cups_rgb = 1,
    cups_black = 3,  // grey; 0 is white
    cups_sgray = 18,
    cups_srgb = 19,
    cups_adobe_rgb = 20,
};

struct raster_page {
    pixel_format format;
    dot_size pixels;
    dot_size size;   // in the engine's dots
    dot_rect image;  // where the pixels lie on the page
    document_copies copies;

    std::size_t row_bytes() const { return (pixels.width * bits_per_pixel(format) + 7) / 8; }
};

// Whether the signature of CUPS raster is followed by a page header.
bool cups_begins_document(std::string_view data);

// Nothing, and the reason in the job, for a page that can't be printed.
std::optional<raster_page> urf_read_header(parser_job &job, byte_span header);
std::optional<raster_page> cups_read_header(parser_job &job, byte_span header, bool is_big_endian);
