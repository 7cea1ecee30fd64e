// scan_pdf.cpp: the document's layout is
//
//     header
//     for each page five objects: image, page, content, the content's length, resources
//     catalog, tree of pages, cross-reference table, trailer
//
// Objects are numbered from 2 in this order, but the tree of pages is object 1.
#include "common/imaging/pdf/scan_pdf.h"

#include "common/base/debug/dbg.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/whole_files/files.h"
#include "common/imaging/jpeg/jpeg_page_info.h"
#include "common/imaging/pdf/pdf_output.h"

namespace {

// The tree of pages has a fixed number because the pages name it as their parent long before it is
// written.
constexpr std::uint32_t pages_object = 1, first_object = 2, objects_per_page = 5;
// The numbers of a page's other objects, counted from its image's.
constexpr std::uint32_t page_after_image = 1, content_after_image = 2, resources_after_image = 4;

// Pages count from 0.
std::uint32_t image_object_of(std::uint32_t page)
{
    // Page 0 has its image in object 2, page 1 in object 7. For the number of pages itself this
    // gives the first free number: 12 after two pages.
    return first_object + objects_per_page * page;
}

class pdf_doc_t {
public:
    explicit pdf_doc_t(int file)
        : file_{file}, out_{[file](byte_span bytes) {
              // A write that takes fewer bytes than it was given counts as failed, too.
              return gloss_write(file, bytes.data(), bytes.size()) == std::ssize(bytes);
          }}
    {
        // The second line is a PDF comment whose bytes above 127 mark the file as binary. print()
        // takes a format, so two percent signs give one.
        out_.print("%%PDF-1.3\r\n%%\xFF---\xFF\r\n");
    }

    bool PDF_AddJpeg(const char *path);
    bool PDF_AddEnd();

private:
    bool write_image(std::uint32_t number, const char *path, const jpeg_page_info &image);
    void write_content(std::uint32_t number, const jpeg_page_info &image);

    int file_;
    pdf_output out_;
    std::uint32_t page_count_ = 0;
};

bool pdf_doc_t::PDF_AddJpeg(const char *path)
{
    jpeg_page_info image;
    // Both refusals come before anything of this page is written. The size and length are needed
    // first because the image's dictionary stands before its data.
    if (page_count_ == pdf_most_pages || GetJpegParam(path, image) != 0)
        return false;
    const std::uint32_t picture = image_object_of(page_count_), page = picture + page_after_image,
                        content = picture + content_after_image,
                        resources = picture + resources_after_image;
    if (!write_image(picture, path, image))
        return false;

    // The page is cut to whole points; the image is drawn in its exact size.
    out_.note_object(page);
    // Multiplying first keeps the loss below one point: 2480 pixels at 300 dpi give 595, but
    // dividing first would give 8 * 72 = 576.
    out_.print("%lu 0 obj\r\n<</Type/Page/Parent 1 0 R/MediaBox[0 0 %lu %lu]/Contents %lu 0 R"
               "/Resources %lu 0 R>>\r\nendobj\r\n",
               page, image.width * pdf_points_per_inch / image.dpi,
               image.height * pdf_points_per_inch / image.dpi, content, resources);
    write_content(content, image);
    out_.note_object(resources);
    out_.print("%lu 0 obj\r\n<</ProcSet[/PDF/%s]/XObject<</I%lu %lu 0 R>>>>\r\nendobj\r\n",
               resources, image.is_grey() ? "ImageB" : "ImageC", page_count_, picture);
    // The image's name, /I0 on the first page, is made from this count both in the resources and
    // in write_content(), so it may grow only after both.
    ++page_count_;
    return !out_.has_failed();
}

bool pdf_doc_t::write_image(std::uint32_t number, const char *path, const jpeg_page_info &image)
{
    // This line break comes before note_object(), so that the noted offset is that of the object's
    // number.
    out_.print("\r\n");
    out_.note_object(number);
    out_.print("%lu 0 obj\r\n<</Type/XObject/Subtype/Image/Filter/DCTDecode/BitsPerComponent 8"
               "/ColorSpace/%s/Width %lu/Height %lu/Length %lu>>\r\nstream\r\n",
               number, image.is_grey() ? "DeviceGray" : "DeviceRGB", image.width, image.height,
               image.length);
    // The JPEG file is copied straight to the descriptor, past `out_`.
    if (out_.has_failed() || file_copy_into(file_, path) != 0)
        return false;
    // `out_` hasn't seen the copied bytes. Without this, the offsets of all later objects would be
    // too small by the image's length.
    out_.count_bytes(image.length);
    return out_.print("\r\nendstream\r\nendobj\r\n");
}

// Writes two objects: the instructions that draw the image over the whole page, and their length.
void pdf_doc_t::write_content(std::uint32_t number, const jpeg_page_info &image)
{
    char content[80];
    // PDF draws an image into a square of one by one point, which `cm` stretches to the page's
    // size. q and Q confine that scale to this image.
    const int length =
        dbg_snprintf(content, sizeof content, "q\r\n %s 0 0 %s 0 0 cm \r\n/I%lu Do\r\nQ\r\n",
                     pdf_points(image.width, image.dpi).c_str(),
                     pdf_points(image.height, image.dpi).c_str(), page_count_);
    out_.note_object(number);
    // The length is referred to as the next object. `content` ends with a line break, so
    // `endstream` begins a line.
    out_.print("%lu 0 obj\r\n<</Length %lu 0 R>>stream\r\n%sendstream\r\nendobj\r\n", number,
               number + 1, content);
    out_.note_object(number + 1);
    out_.print("%lu 0 obj\r\n%d\r\nendobj\r\n", number + 1, length);
}

bool pdf_doc_t::PDF_AddEnd()
{
    // This is also the highest number in the document, from which the table's size follows.
    const std::uint32_t catalog = image_object_of(page_count_);  // behind all pages
    out_.note_object(catalog);
    out_.print("%lu 0 obj\r\n<</Type/Catalog/Pages 1 0 R>>\r\nendobj\r\n", catalog);
    out_.note_object(pages_object);
    out_.print("1 0 obj\r\n<</Type /Pages /Kids [");
    for (std::uint32_t page = 0; page < page_count_; ++page)
        out_.print(page == 0 ? "%lu 0 R" : " %lu 0 R", image_object_of(page) + page_after_image);
    out_.print("] /Count %lu>>\r\nendobj\r\n", page_count_);

    // Taken before the keyword `xref` is printed, since `startxref` must point at it.
    const std::uint32_t xref_offset = out_.offset();
    // Entry 0 counts as well: two pages make the catalog object 12 and the table 13 entries long.
    out_.print("xref\r\n0 %lu\r\n", catalog + 1);
    out_.print_xref_lines(catalog + 1);
    out_.print("trailer\r\n<</Root %lu 0 R /Size %lu>>\r\n", catalog, catalog + 1);
    return out_.print("startxref\r\n%lu\r\n%%%%EOF\r\n", xref_offset);
}

bool write_document(int file, std::span<const std::string> jpeg_paths)
{
    pdf_doc_t document{file};
    for (const std::string &path : jpeg_paths) {
        if (!document.PDF_AddJpeg(path.c_str())) {
            dbg_printf("PDF_AddJpeg:add jpeg error\n");
            return false;
        }
        // A file that PDF_AddJpeg() refuses stays on the volume, and so do those after it.
        gloss_unlink(path.c_str());
    }
    return document.PDF_AddEnd();
}

}  // namespace

int PDF_ToFile(std::span<const std::string> jpeg_paths, const char *pdf_path)
{
    const int file = gloss_creat(pdf_path);
    if (file < 0)
        return -1;
    const bool is_written = write_document(file, jpeg_paths);
    // Closing stands first in the condition, so that it also happens after a failed write. A
    // failed close spoils the document, too.
    if (gloss_close(file) == 0 && is_written)
        return 0;
    dbg_printf("PDF_ToFile error\n");
    gloss_unlink(pdf_path);
    return -1;
}
