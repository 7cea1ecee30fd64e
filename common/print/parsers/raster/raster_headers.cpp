/*
 * Turns the page headers of URF and of CUPS or PWG raster into one description of a page, or fails
 * the job with a reason. Both readers fill the same few fields, and page_of() checks them and
 * looks up the pixel format in the table of that kind. The CUPS reader then checks how the rows
 * are stored, and adds the copies and the margins. It also has a test of whether data begins such
 * a document at all.
 */
#include "common/print/parsers/raster/raster_headers.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <cmath>

namespace {

constexpr std::uint32_t lowest_dpi = 50;
constexpr std::uint32_t highest_dpi = 1200;

struct format_row {
    std::uint32_t color_space;
    // For a whole pixel, so RGB with 8 bits a colour counts as 24.
    std::uint32_t bits;
    pixel_format format;
};

constexpr format_row urf_formats[] = {
    {urf_sgray, 8, pixel_format::grey},      {urf_srgb, 24, pixel_format::rgb},
    {urf_adobe_rgb, 24, pixel_format::rgb},  {urf_device_gray, 8, pixel_format::grey},
    {urf_device_rgb, 24, pixel_format::rgb},
};

constexpr format_row cups_formats[] = {
    {cups_white, 1, pixel_format::white_bit}, {cups_white, 8, pixel_format::grey},
    {cups_black, 1, pixel_format::black_bit}, {cups_black, 8, pixel_format::black},
    {cups_sgray, 1, pixel_format::white_bit}, {cups_sgray, 8, pixel_format::grey},
    {cups_rgb, 24, pixel_format::rgb},        {cups_srgb, 24, pixel_format::rgb},
    {cups_adobe_rgb, 24, pixel_format::rgb},
};

// What both kinds of header say.
struct header_fields {
    // page_of() unpacks these by position, so their order here must match the names there.
    std::uint32_t color_space;
    std::uint32_t bits;
    std::uint32_t width;
    std::uint32_t height;
    std::uint32_t dpi_x;
    std::uint32_t dpi_y;
};

std::nullopt_t refuse(parser_job &job, print_end_reason reason, const char *text)
{
    // Failing the job and returning nothing go together, so a caller can do both in one return.
    job.fail(reason, text);
    return std::nullopt;
}

std::int64_t to_dots(std::int64_t pixels, std::uint32_t dpi)
{
    // Rounded up, so that a part of a dot still counts: 1000 pixels at 203 dpi are 2955.7 of 600
    // dpi and give 2956.
    return (pixels * print_dots_per_inch + dpi - 1) / dpi;
}

std::optional<raster_page> page_of(parser_job &job, const header_fields &fields,
                                   std::span<const format_row> formats)
{
    auto [color_space, bits, width, height, dpi_x, dpi_y] = fields;
    // This has to come first, because to_dots() divides by the resolution.
    if (width == 0 || height == 0 || dpi_x == 0 || dpi_y == 0)
        return refuse(job, print_end_format_error, "a page header is damaged");
    if (std::min(dpi_x, dpi_y) < lowest_dpi || std::max(dpi_x, dpi_y) > highest_dpi)
        return refuse(job, print_end_unsupported, "the resolution is out of range");
    if (std::max(width, height) > page_feeder_most_pixels)
        return refuse(job, print_end_unsupported, "a page is too large");

    dot_size size{to_dots(width, dpi_x), to_dots(height, dpi_y)};
    // Colour space and depth must both match; a known space with another depth is refused like an
    // unknown one.
    for (const format_row &row : formats) {
        if (row.color_space == color_space && row.bits == bits)
            return raster_page{.format = row.format,
                               .pixels = {width, height},
                               .size = size,
                               .image = {0, 0, size.width, size.height}};
    }
    return refuse(job, print_end_unsupported, "a colour space or depth that can't be printed");
}

class cups_header {
public:
    cups_header(byte_span bytes, bool is_big_endian) : bytes_{bytes}, is_big_endian_{is_big_endian}
    {
    }

    std::uint32_t number(cups_field::offset field) const
    {
        // The same header exists in both byte orders, and the caller has found out which one this
        // is.
        byte_reader in{bytes_.subspan(field)};
        return is_big_endian_ ? in.be32() : in.le32();
    }

    // 0 for what is no sensible length.
    std::int64_t dots(cups_field::offset field) const
    {
        constexpr float points_per_inch = 72;
        constexpr float longest = 200 * points_per_inch;
        // Lengths are stored as floats in points. The number is put into the right byte order
        // first, and then its bits are taken as a float.
        auto points = std::bit_cast<float>(number(field));
        // A NaN fails both comparisons and gives 0 as well. 297 points give 297 * 600 / 72 = 2475
        // dots.
        return points > 0 && points < longest
                   ? std::lround(points * print_dots_per_inch / points_per_inch)
                   : 0;
    }

private:
    byte_span bytes_;
    bool is_big_endian_;
};

// A driver's CUPS raster covers only the area inside the margins. PWG raster always covers the
// page, and has zeros in these fields.
void add_margins(raster_page &page, const cups_header &header)
{
    constexpr std::int64_t rounding = media_to_dots(100);  // 1 mm
    dot_size whole{header.dots(cups_field::page_width), header.dots(cups_field::page_height)};
    // The header counts the image's top edge upwards from the bottom of the page, the layout
    // downwards from the top. With a page of 3500 dots and the edge at 3425, the image starts at
    // 75.
    dot_rect image{header.dots(cups_field::image_left),
                   whole.height - header.dots(cups_field::image_top), page.image.width,
                   page.image.height};
    // Fields that contradict each other leave the page as it was, with the image covering all of
    // it. A small excess is allowed, since the lengths are rounded separately.
    if (whole.width > 0 && whole.height > 0 && image.top >= 0 &&
        image.left + image.width <= whole.width + rounding &&
        image.top + image.height <= whole.height + rounding) {
        page.size = whole;
        page.image = image;
    }
}

}  // namespace

// The header begins with the name of the media class, filled up with zeros.
bool cups_begins_document(std::string_view data)
{
    // The name's field has 64 bytes, but no more than these may have come yet.
    constexpr std::size_t signature_size = 4, seen_size = 60;
    // `data` must hold at least the signature, or substr() throws.
    std::string_view field = data.substr(signature_size, seen_size);
    std::string_view name = field.substr(0, field.find('\0'));
    // With fewer bytes the answer is no. An empty name is accepted if the rest is zeros, and so is
    // one that fills all 60 bytes. The characters are taken as unsigned because isprint() isn't
    // defined for negative ones.
    return field.size() == seen_size &&
           std::ranges::all_of(name, [](unsigned char ch) { return std::isprint(ch); }) &&
           field.find_first_not_of('\0', name.size()) == field.npos;
}

std::optional<raster_page> urf_read_header(parser_job &job, byte_span header)
{
    // The fields are read in the order they arrive, 24 bytes in all, so these lines can't change
    // places.
    byte_reader in{header};
    header_fields fields{};
    fields.bits = in.u8();
    fields.color_space = in.u8();
    in.skip(10);
    fields.width = in.be32();
    fields.height = in.be32();
    // There is one resolution for both directions.
    fields.dpi_x = fields.dpi_y = in.be32();
    return page_of(job, fields, urf_formats);
}

std::optional<raster_page> cups_read_header(parser_job &job, byte_span bytes, bool is_big_endian)
{
    cups_header header{bytes, is_big_endian};
    header_fields fields{.color_space = header.number(cups_field::color_space),
                         .bits = header.number(cups_field::bits_per_pixel),
                         .width = header.number(cups_field::width),
                         .height = header.number(cups_field::height),
                         .dpi_x = header.number(cups_field::dpi_x),
                         .dpi_y = header.number(cups_field::dpi_y)};
    std::optional<raster_page> page = page_of(job, fields, cups_formats);
    if (!page)
        return std::nullopt;
    // Only RGB is asked about: with a single colour there is nothing to interleave.
    if (page->format == pixel_format::rgb && header.number(cups_field::color_order) != 0)
        return refuse(job, print_end_unsupported, "colours in bands or planes");
    // Rows are taken to follow each other without padding, so another length would shift each row
    // after the first.
    if (header.number(cups_field::bytes_per_row) != page->row_bytes())
        return refuse(job, print_end_format_error, "a page's row length doesn't fit its width");
    page->copies = {header.number(cups_field::copies), header.number(cups_field::collate) != 0};
    // Comes last, since it replaces the size and the place that page_of() worked out from the
    // pixels alone.
    add_margins(*page, header);
    return page;
}
