/*
 * Writes a PDF with one JPEG image per page, strictly from front to back. begin() comes first;
 * then, for each page, begin_page(), the image's bytes and end_page(); end() adds the pages tree
 * and the table of offsets. Nothing is patched afterwards, so an image's length must be known
 * before its bytes. The reader searches for these texts literally, and has to change with them.
 */
#include "common/imaging/pdf/pdf_writer.h"

#include <algorithm>
#include <string>

#include "common/base/debug/dbg.h"

namespace {

constexpr std::uint32_t page_width = 612, page_height = 792;  // Letter, in points

// Scales the image down if one of its sides is longer than the page has room for.
void shrink(pdf_placement &place, std::uint32_t side, std::uint32_t room)
{
    if (side <= room)
        return;
    const float scale = static_cast<float>(room) / static_cast<float>(side);
    // Both sides get the same scale, but at least 1 point: 10000 x 5 would otherwise become 612 x
    // 0.
    for (std::uint32_t *length : {&place.width, &place.height})
        *length = std::max(static_cast<std::uint32_t>(static_cast<float>(*length) * scale), 1u);
}

struct page_layout {
    std::string size;    // width and height, in points
    std::string matrix;  // that draws the image
};

page_layout lay_out(const pdf_image &image)
{
    // Without a resolution the page is Letter and the image is fitted to it; otherwise the page is
    // exactly as large as the image.
    if (image.dpi == 0) {
        const pdf_placement place = jpg2pdf_fit_image(image.width, image.height);
        char matrix[64];
        dbg_snprintf(matrix, sizeof matrix, "%lu 0 0 %lu %lu %lu", place.width, place.height,
                     place.x, place.y);
        return {std::to_string(page_width) + " " + std::to_string(page_height), matrix};
    }
    const std::string width = pdf_points(image.width, image.dpi),
                      height = pdf_points(image.height, image.dpi);
    return {width + " " + height, width + " 0 0 " + height + " 0 0"};
}

}  // namespace

// The height is checked after the width has been fitted. 2480 x 3508 first becomes 612 x 865, then
// 560 x 792, and x is 306 - 280 = 26. Smaller images keep their size.
pdf_placement jpg2pdf_fit_image(std::uint32_t width, std::uint32_t height)
{
    pdf_placement place{width, height};
    shrink(place, place.width, page_width);
    shrink(place, place.height, page_height);
    place.x = page_width / 2 - place.width / 2;
    place.y = page_height / 2 - place.height / 2;
    return place;
}

bool pdf_writer::begin()
{
    print("%%PDF-1.7\r\n");
    note_object(1);
    // The reader expects the signature at a fixed offset, so no text before it may change its
    // length.
    print("1 0 obj\r\n<<\r\n/Producer(%s)\n>>\r\nendobj\r\n", pdf_signature.data());
    note_object(2);
    return print("2 0 obj\r\n<<\r\n/Type /Catalog\r\n/Pages 3 0 R\r\n/PageMode /UseNone\r\n"
                 "/PageLayout /SinglePage\r\n>>\r\nendobj\r\n");
}

// The page's only image has the empty name, "/".
bool pdf_writer::begin_page(const pdf_image &image)
{
    // The first page gets the objects 4 to 6, the second 7 to 9. Object 3, their parent, is
    // written by end().
    const std::uint32_t page = pdf_first_page_object + pdf_objects_per_page * page_count_++;
    const std::uint32_t content = page + pdf_content_of_page, picture = page + pdf_image_of_page;
    const page_layout layout = lay_out(image);
    note_object(page);
    print("%lu 0 obj\r\n<<\r\n/Type /Page\r\n/Parent 3 0 R\r\n/MediaBox [0 0 %s ]\r\n", page,
          layout.size.c_str());
    print("/Resources <<\r\n/XObject <<\r\n/ %lu 0 R\r\n>>\r\n/ProcSet [/PDF /ImageC ]\r\n>>\r\n",
          picture);
    print("/Contents %lu 0 R\r\n>>\r\nendobj\r\n", content);

    // /Length counts this text alone, without the line feed that print() adds before endstream.
    const std::string drawing = "q\n" + layout.matrix + " cm\n/ Do\nQ\n";
    note_object(content);
    print("%lu 0 obj\r\n<<\r\n/Length %d\r\n/Filter []\r\n>>\r\nstream\r\n", content,
          static_cast<int>(drawing.size()));
    print("%s\nendstream\r\nendobj\r\n", drawing.c_str());

    write_image_dictionary(picture, image);
    return !has_failed();
}

void pdf_writer::write_image_dictionary(std::uint32_t number, const pdf_image &image)
{
    // Decoding turns YCCK into CMYK, so both have four inks.
    const bool is_cmyk = image.color == pdf_cmyk || image.color == pdf_ycck;
    note_object(number);
    print("%lu 0 obj\r\n<<\r\n/Type /XObject\r\n/Subtype /Image\r\n/Filter [/DCTDecode ]\r\n"
          "/ColorSpace /%s\r\n",
          number,
          image.color == pdf_grey ? "DeviceGray"
          : is_cmyk               ? "DeviceCMYK"
                                  : "DeviceRGB");
    if (is_cmyk)  // JPEG files hold the inks inverted
        print("/Decode [1 0 1 0 1 0 1 0]\r\n");
    print("/BitsPerComponent 8\r\n/Width %lu\r\n/Height %lu\r\n/Length %lu\r\n/Name /\r\n",
          image.width, image.height, image.length);
    // The cut keeps the dictionary within the reader's window, even if each character needs an
    // escape. The name stands after /Length, so the reader can't take a number from it.
    if (!image.name.empty())
        print_name(image.name.substr(0, pdf_longest_name));
    print(">>\r\nstream\r\n");
}

void pdf_writer::print_name(std::string_view name)
{
    print("/Imagename (");
    // `b (1).png` becomes `b \0501\051.png`. Three digits keep a digit that follows out of the
    // escape. Escaped line ends also keep a name from looking like the start of the stream. `ch`
    // is unsigned, or bytes above 127 would count as less than a blank.
    for (unsigned char ch : name)
        print(ch < ' ' || ch == '(' || ch == ')' || ch == '\\' ? "\\%03o" : "%c", ch);
    print(")\r\n");
}

bool pdf_writer::end_page()
{
    return print("\r\nendstream\r\nendobj\r\n");
}

bool pdf_writer::end()
{
    // Counts object 0 as well, so one page gives 7.
    const std::uint32_t objects = pdf_first_page_object + pdf_objects_per_page * page_count_;
    // Comes last because only now are all pages known, and directly before the table because the
    // reader looks for /Count there.
    note_object(pdf_pages_object);
    print("3 0 obj\r\n<<\r\n/Type /Pages\r\n/Kids [");
    for (std::uint32_t page = pdf_first_page_object; page < objects; page += pdf_objects_per_page)
        print("%lu 0 R ", page);
    print("]\r\n/Count %lu\r\n>>\r\nendobj\r\n", page_count_);

    const std::uint32_t xref_offset = offset();
    // With the zeros, these two lines together are pdf_xref_line_size long, on which
    // pdf_xref_line_offset() relies.
    print("xref\r\n0 %010lu\r\n", objects);
    print_xref_lines(objects);
    print("trailer\r\n<<\r\n/Size %lu\r\n/Root 2 0 R\r\n/Info 1 0 R\r\n>>\r\nstartxref\r\n",
          objects);
    // From startxref on, the end has at most 11 + 10 + 2 + 7 = 30 bytes, the file_end_size that
    // the reader fetches.
    return print("%lu\r\n%%%%EOF\r\n", xref_offset);
}
