// jpg2pdf.h: puts JPEG files into a PDF document, unchanged and one on each page, and takes them
// out of such a document again. A handle belongs to one thread at a time.
//
// Functions that return an int give 0 or a pdf_error. After a write has failed, all later calls on
// that handle fail too.
#pragma once

#include <cstdio>

#include "common/base/memory/memory.h"
#include "common/imaging/pdf/pdf_writer.h"

enum pdf_error : int {
    PDF_HANDLE_INIT_ERROR = -20,        // memory is short
    PDF_INVALID_MODE_ERROR = -21,       // the handle is for reading
    PDF_FILE_CREATION_ERROR = -22,      // the document can't be created, or completed
    PDF_IMG_PAGE_CREATION_ERROR = -23,  // a page can't be written
    PDF_FILE_OPEN_ERROR = -24,
    PDF_INVALID_FILE_ERROR = -25,         // no JPEG file, or no document of this module
    PDF_INTERNAL_ALLOCATION_ERROR = -26,  // the document's beginning can't be written
    PDF_MEDIA_FORMAT_ERROR = -27,         // the document is damaged
    PDF_FILE_NOT_FOUND_ERROR = -28,
    PDF_SOURCE_DATA_READ_ERROR = -29,
};
// The error's name, or an empty text for other numbers.
const char *jpg2pdf_error_name(int error);

enum jpg2pdf_mode : std::uint8_t { JPG2PDF_MODE_WRAP = 1, JPG2PDF_MODE_UNWRAP = 2 };

// --- writing a file

struct pdf_id_t;

// Replaces the file, if there is one. Null after a failure; only that is stored in `error`.
pdf_id_t *jpg2pdf_wrap_init(const char *pdf_filename, int *error);
// `img_buffer` holds a JPEG file of `length` bytes, and `color` is a pdf_color. The last part of
// `path`, if that isn't null, is stored as the image's name.
int jpg2pdf_wrap_add_image(const void *img_buffer, std::uint32_t length, std::uint32_t width,
                           std::uint32_t height, std::uint8_t color, const char *path,
                           pdf_id_t *pdf);
int jpg2pdf_wrap_add_image_file(const char *img_file, pdf_id_t *pdf);
// The same in two halves, between which the caller copies all of the JPEG file to the stream.
int jpg2pdf_wrap_begin_image_file(const char *img_file, pdf_id_t *pdf);
std::FILE *jpg2pdf_wrap_stream(pdf_id_t *pdf);
int jpg2pdf_wrap_end_image(pdf_id_t *pdf);
std::uint32_t jpg2pdf_wrap_get_page_count(const pdf_id_t *pdf);
// Completes the document. Frees the handle in any case.
int jpg2pdf_wrap_close(pdf_id_t *pdf);

// --- reading a file that this module wrote. Images count from 0; an index beyond the last is a
// programming error.

// Null after a failure; only that is stored in `error`.
pdf_id_t *jpg2pdf_unwrap_init(const char *pdf_filename, int *error);
std::uint32_t jpg2pdf_unwrap_get_image_count(const pdf_id_t *pdf);
std::uint32_t jpg2pdf_unwrap_get_image_size(std::uint32_t index, const pdf_id_t *pdf);
std::uint32_t jpg2pdf_unwrap_get_image_offset(std::uint32_t index, const pdf_id_t *pdf);
// Null for none. It is the document's word, and no safe path.
const char *jpg2pdf_unwrap_get_image_name(std::uint32_t index, const pdf_id_t *pdf);
// The buffer has the image's size. Returns the bytes read: fewer after a failure.
std::uint32_t jpg2pdf_unwrap_get_image(std::uint32_t index, void *buffer, pdf_id_t *pdf);
// Frees the handle.
int jpg2pdf_unwrap_close(pdf_id_t *pdf);

// --- writing a document that is sent while it grows. No file system is needed.

constexpr std::uint32_t jpg2pdf_block_size = 1024 * 1024;
constexpr std::uint32_t jpg2pdf_most_blocks = 32;

// jpg2pdf_wrap_init_buf() makes it, mem_delete() frees it.
struct pdf_buf_id_t {
    explicit pdf_buf_id_t(pdf_output::sink take);
    bool hand_out();  // the collected texts

    pdf_output::sink take;
    std::uint8_t pdfBuf[4096];  // collects short texts
    std::uint32_t pdfLen = 0;
    mem_owner<std::uint8_t> imgBuf[jpg2pdf_most_blocks];  // the next page's JPEG file, in blocks
    std::uint32_t imgLen = 0;
    bool is_image_whole = true;  // false: there was no room for a part of it
    pdf_writer writer;
};

// `take` gets the document, piece by piece: its head at once, since clients don't wait long for the
// first one. Null when memory is short.
pdf_buf_id_t *jpg2pdf_wrap_init_buf(pdf_output::sink take);
// Adds to the next page's JPEG file. If there is no room, the page will be refused.
void jpg2pdf_wrap_append_buf(const void *data, std::uint32_t length, pdf_buf_id_t *pdf);
// Makes a page of that file, and hands all of it out. A refused page is left out of the document.
// `color` is a pdf_color, and `dpi` 0 for an unknown resolution.
int jpg2pdf_wrap_add_image_buf(std::uint32_t width, std::uint32_t height, std::uint8_t color,
                               std::uint32_t dpi, pdf_buf_id_t *pdf);
// Hands out the end of the document, and keeps the handle. Returns -1 for a null one.
int jpg2pdf_wrap_close_buf(pdf_buf_id_t *pdf);

// Registers the command "jpg2pdf".
void jpg2pdf_cmd_init();
