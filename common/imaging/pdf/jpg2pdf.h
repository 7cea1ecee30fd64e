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
    PDF_HANDLE_INIT_ERROR = -20,
    PDF_INVALID_MODE_ERROR = -21,
    PDF_FILE_CREATION_ERROR = -22,
    PDF_IMG_PAGE_CREATION_ERROR = -23,
    PDF_FILE_OPEN_ERROR = -24,
    PDF_INVALID_FILE_ERROR = -25,
    PDF_INTERNAL_ALLOCATION_ERROR = -26,
    PDF_MEDIA_FORMAT_ERROR = -27,
    PDF_FILE_NOT_FOUND_ERROR = -28,
    PDF_SOURCE_DATA_READ_ERROR = -29,
};
const char *jpg2pdf_error_name(int error);

enum jpg2pdf_mode : std::uint8_t { JPG2PDF_MODE_WRAP = 1, JPG2PDF_MODE_UNWRAP = 2 };

// --- writing a file

struct pdf_id_t;

// Null after a failure, which is stored in `error`.
pdf_id_t *jpg2pdf_wrap_init(const char *pdf_filename, int *error);
// `color` is a pdf_color. The last part of `path`, if there is one, is stored as the image's name.
int jpg2pdf_wrap_add_image(const void *img_buffer, std::uint32_t length, std::uint32_t width,
                           std::uint32_t height, std::uint8_t color, const char *path,
                           pdf_id_t *pdf);
int jpg2pdf_wrap_add_image_file(const char *img_file, pdf_id_t *pdf);
// The same in two halves, between which the caller writes all of the JPEG file to the stream.
int jpg2pdf_wrap_begin_image_file(const char *img_file, pdf_id_t *pdf);
std::FILE *jpg2pdf_wrap_stream(pdf_id_t *pdf);
int jpg2pdf_wrap_end_image(pdf_id_t *pdf);
std::uint32_t jpg2pdf_wrap_get_page_count(const pdf_id_t *pdf);
// Frees the handle in any case.
int jpg2pdf_wrap_close(pdf_id_t *pdf);

// --- reading a file that this module wrote. Images count from 0.

pdf_id_t *jpg2pdf_unwrap_init(const char *pdf_filename, int *error);
std::uint32_t jpg2pdf_unwrap_get_image_count(const pdf_id_t *pdf);
std::uint32_t jpg2pdf_unwrap_get_image_size(std::uint32_t index, const pdf_id_t *pdf);
std::uint32_t jpg2pdf_unwrap_get_image_offset(std::uint32_t index, const pdf_id_t *pdf);
// Null for none. It is the document's word, and no safe path.
const char *jpg2pdf_unwrap_get_image_name(std::uint32_t index, const pdf_id_t *pdf);
// The buffer has the image's size. Returns the bytes read.
std::uint32_t jpg2pdf_unwrap_get_image(std::uint32_t index, void *buffer, pdf_id_t *pdf);
int jpg2pdf_unwrap_close(pdf_id_t *pdf);

// --- writing a document that is sent while it grows. No file system is needed.

constexpr std::uint32_t jpg2pdf_block_size = 1024 * 1024;
constexpr std::uint32_t jpg2pdf_most_blocks = 32;

// jpg2pdf_wrap_init_buf() makes it, mem_delete() frees it.
struct pdf_buf_id_t {
    explicit pdf_buf_id_t(pdf_output::sink take);
    bool hand_out();

    pdf_output::sink take;
    std::uint8_t pdfBuf[4096];  // collects short texts
    std::uint32_t pdfLen = 0;
    mem_owner<std::uint8_t> imgBuf[jpg2pdf_most_blocks];  // the next page's JPEG file, in blocks
    std::uint32_t imgLen = 0;
    bool is_image_whole = true;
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
// Hands out the end of the document. Returns -1 for a null handle, which stays.
int jpg2pdf_wrap_close_buf(pdf_buf_id_t *pdf);

// Registers the command "jpg2pdf".
void jpg2pdf_cmd_init();
