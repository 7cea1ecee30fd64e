// pdf_writer.h: the text of a PDF document with one JPEG image on each page. The page is as large
// as the image, if that has a resolution.
//
//     header, 1 information, 2 catalog
//     for each page, numbered from 4: page, content stream, image
//     3 pages tree, cross-reference table, trailer
//
// The reader relies on this layout.
#pragma once

#include <cstdint>
#include <string_view>

#include "common/imaging/pdf/pdf_output.h"

constexpr std::uint32_t pdf_pages_object = 3;
constexpr std::uint32_t pdf_first_page_object = 4;
constexpr std::uint32_t pdf_objects_per_page = 3;
// The numbers of a page's other objects, counted from the page's own.
constexpr std::uint32_t pdf_content_of_page = 1, pdf_image_of_page = 2;
constexpr std::size_t pdf_longest_name = 255;  // what is longer is cut

// Where the cross-reference table has the line of an object, from the table's beginning. The
// heading is as long as one line.
constexpr std::uint32_t pdf_xref_line_offset(std::uint32_t object)
{
    return (object + 1) * pdf_xref_line_size;
}

// The producer's name, by which the reader knows its documents.
constexpr std::string_view pdf_signature = "JPG2PDF";
constexpr std::uint32_t pdf_signature_offset = 33;  // in the file

// The colour spaces of JPEG files, as libjpeg numbers them. All others are taken for RGB.
enum pdf_color : std::uint8_t {
    pdf_grey = 1,
    pdf_rgb = 2,
    pdf_ycbcr = 3,
    pdf_cmyk = 4,
    pdf_ycck = 5,
};

struct pdf_image {
    std::uint32_t width, height;  // in pixels
    std::uint8_t color;           // a pdf_color
    std::uint32_t length;         // of the JPEG file, in bytes
    std::string_view name{};      // may be empty
    std::uint32_t dpi = 0;        // 0: unknown
};

// In points, from the page's lower left corner.
struct pdf_placement {
    std::uint32_t width, height, x, y;
};
// Centres an image of unknown resolution on a Letter page: a point for each pixel, or smaller if it
// doesn't fit.
pdf_placement jpg2pdf_fit_image(std::uint32_t width, std::uint32_t height);

class pdf_writer : public pdf_output {
public:
    using pdf_output::pdf_output;

    // These return false once anything has failed. Between begin_page() and end_page() the caller
    // writes the JPEG file.
    bool begin();
    bool begin_page(const pdf_image &image);
    bool end_page();
    bool end();

    std::uint32_t page_count() const { return page_count_; }

private:
    void print_name(std::string_view name);
    void write_image_dictionary(std::uint32_t number, const pdf_image &image);

    std::uint32_t page_count_ = 0;
};
