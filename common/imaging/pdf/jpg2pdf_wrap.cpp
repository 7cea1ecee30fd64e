// jpg2pdf_wrap.cpp: writing documents, to a file or in memory.
#include <algorithm>
#include <cstring>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/files/syscalls/gloss.h"
#include "common/imaging/pdf/pdf_file.h"
#include "ports/libjpeg/libjpeg_port.h"

namespace {

constexpr std::size_t copy_block_size = 2048;

// The result points into `path`, which must outlive it. Without a slash, rfind() gives npos, and
// npos + 1 is 0, so the whole text is the name. A null path gives an empty name, and the image
// then gets no /Imagename.
std::string_view name_of(const char *path)
{
    const std::string_view text = path ? path : "";
    return text.substr(text.rfind('/') + 1);
}

// Stores the image's size and colours, and leaves the file at its start.
bool jpg2pdf_read_jpeg_header(std::FILE *file, pdf_image &image)
{
    libjpeg_reader reader;
    const bool is_read = reader.trap.run([&] {
        jpeg_stdio_src(&reader, file);
        // TRUE makes a file that holds only tables, and no image, an error.
        jpeg_read_header(&reader, TRUE);
    });
    image.width = reader.image_width;
    image.height = reader.image_height;
    image.color = reader.jpeg_color_space;
    // libjpeg has read ahead, but the document needs the file from its first byte.
    return is_read && std::fseek(file, 0, SEEK_SET) == 0;
}

int page_result(bool is_written)
{
    return is_written ? 0 : PDF_IMG_PAGE_CREATION_ERROR;
}

// A full volume shows only when the stream's buffer is written.
int finish_page(pdf_id_t &pdf)
{
    // end_page() also returns false for a failure earlier in the page, which is why callers may
    // ignore the results of begin_page() and write().
    if (pdf.writer.end_page() && std::fflush(pdf.fp.get()) == 0)
        return 0;
    // The writer can't see a failed flush. Without this, later pages and jpg2pdf_wrap_close()
    // would carry on with a damaged document.
    pdf.writer.fail();
    return PDF_IMG_PAGE_CREATION_ERROR;
}

// Makes all checks before the writer is touched, so a file that is missing or no JPEG leaves the
// document as it was, and the next image can follow.
int begin_file_page(const char *path, const input_file &file, pdf_id_t &pdf)
{
    if (pdf.mode != JPG2PDF_MODE_WRAP)
        return PDF_INVALID_MODE_ERROR;
    if (file.error != 0)
        return file.error;
    pdf_image image{.length = file.size, .name = name_of(path)};
    if (!jpg2pdf_read_jpeg_header(file.stream.get(), image))
        return PDF_INVALID_FILE_ERROR;
    return page_result(pdf.writer.begin_page(image));
}

}  // namespace

const char *jpg2pdf_error_name(int error)
{
    // From PDF_HANDLE_INIT_ERROR down. The blank at the end of the sixth belongs to its text.
    static constexpr const char *names[] = {
        "PDF_HANDLE_INIT_ERROR",         "PDF_INVALID_MODE_ERROR", "PDF_FILE_CREATION_ERROR",
        "PDF_IMG_PAGE_CREATION_ERROR",   "PDF_FILE_OPEN_ERROR",    "PDF_INVALID_FILE_ERROR ",
        "PDF_INTERNAL_ALLOCATION_ERROR", "PDF_MEDIA_FORMAT_ERROR", "PDF_FILE_NOT_FOUND_ERROR",
        "PDF_SOURCE_DATA_READ_ERROR",
    };
    // An error above PDF_HANDLE_INIT_ERROR gives a negative difference, which turns into a huge
    // index, so one comparison covers both ends. PDF_HANDLE_INIT_ERROR - 2 gives index 2, the
    // third name.
    const std::size_t index = PDF_HANDLE_INIT_ERROR - error;
    return index < std::size(names) ? names[index] : "";
}

input_file::input_file(const char *path)
{
    gloss_stat_t status;
    // Asked before opening, to tell a missing file from one that can't be opened.
    if (gloss_stat(path, &status) != 0) {
        error = PDF_FILE_NOT_FOUND_ERROR;
        return;
    }
    size = status.size;
    stream.reset(gloss_fopen(path, "rb"));
    error = stream ? 0 : PDF_FILE_OPEN_ERROR;
}

// The sink keeps `this`, so the handle must stay where it was built. A short fwrite() counts as a
// failure.
pdf_id_t::pdf_id_t(file_owner file, jpg2pdf_mode mode)
    : fp{std::move(file)}, mode{mode}, writer{[this](byte_span bytes) {
          return std::fwrite(bytes.data(), 1, bytes.size(), fp.get()) == bytes.size();
      }}
{
}

// Also runs after find_images() has stopped halfway. Its table comes zeroed from mem_calloc(), so
// entries that weren't reached have a null name.
pdf_id_t::~pdf_id_t()
{
    for (image_entry &image : imageTable)
        mem_free(image.name);
    mem_free(imageTable.data());
}

// --- a file

pdf_id_t *jpg2pdf_wrap_init(const char *pdf_filename, int *error)
{
    DBG_ASSERT(pdf_filename && error);
    file_owner file{gloss_fopen(pdf_filename, "w+")};
    if (!file) {
        *error = PDF_FILE_CREATION_ERROR;
        return nullptr;
    }
    mem_owner<pdf_id_t> pdf{new (mem_system) pdf_id_t{std::move(file), JPG2PDF_MODE_WRAP}};
    if (pdf && pdf->writer.begin())
        return pdf.release();
    *error = pdf ? PDF_INTERNAL_ALLOCATION_ERROR : PDF_HANDLE_INIT_ERROR;
    // If the allocation failed, the constructor never ran and `file` still owns the stream;
    // otherwise the handle does. Either way it is closed before the unlink.
    pdf.reset();
    file.reset();
    gloss_unlink(pdf_filename);
    return nullptr;
}

// Size and colours are the caller's word here; the JPEG header isn't read.
int jpg2pdf_wrap_add_image(const void *img_buffer, std::uint32_t length, std::uint32_t width,
                           std::uint32_t height, std::uint8_t color, const char *path,
                           pdf_id_t *pdf)
{
    DBG_ASSERT(img_buffer && pdf);
    if (pdf->mode != JPG2PDF_MODE_WRAP)
        return PDF_INVALID_MODE_ERROR;
    pdf->writer.begin_page({.width = width,
                            .height = height,
                            .color = color,
                            .length = length,
                            .name = name_of(path)});
    pdf->writer.write({static_cast<const std::uint8_t *>(img_buffer), length});
    return finish_page(*pdf);
}

int jpg2pdf_wrap_add_image_file(const char *img_file, pdf_id_t *pdf)
{
    DBG_ASSERT(img_file && pdf);
    const input_file file{img_file};
    if (int error = begin_file_page(img_file, file, *pdf))
        return error;
    std::uint8_t block[copy_block_size];
    // Copies exactly the size that begin_file_page() has already written as /Length. A file that
    // has grown since is cut there.
    for (std::size_t left = file.size; left > 0;) {
        const std::size_t count =
            std::fread(block, 1, std::min(left, sizeof block), file.stream.get());
        if (count == 0) {
            // The page has begun and promises more bytes than came, so the whole document is lost.
            pdf->writer.fail();
            return PDF_SOURCE_DATA_READ_ERROR;
        }
        if (!pdf->writer.write({block, count}))
            break;
        left -= count;
    }
    return finish_page(*pdf);
}

// The caller then writes the file's bytes, exactly as many as its size, into
// jpg2pdf_wrap_stream(), and calls jpg2pdf_wrap_end_image().
int jpg2pdf_wrap_begin_image_file(const char *img_file, pdf_id_t *pdf)
{
    DBG_ASSERT(img_file && pdf);
    const input_file file{img_file};
    pdf->announced_length = file.size;
    return begin_file_page(img_file, file, *pdf);
}

std::FILE *jpg2pdf_wrap_stream(pdf_id_t *pdf)
{
    return pdf->fp.get();
}

int jpg2pdf_wrap_end_image(pdf_id_t *pdf)
{
    DBG_ASSERT(pdf);
    // These bytes went past the writer. Uncounted, they would leave the offset of each later
    // object too small by the image's length.
    pdf->writer.count_bytes(std::exchange(pdf->announced_length, 0));
    return finish_page(*pdf);
}

std::uint32_t jpg2pdf_wrap_get_page_count(const pdf_id_t *pdf)
{
    return pdf->writer.page_count();
}

int jpg2pdf_wrap_close(pdf_id_t *pdf)
{
    DBG_ASSERT(pdf);
    // Frees the handle on every path, also when the mode is wrong, so the caller mustn't use it
    // again.
    const mem_owner<pdf_id_t> owner{pdf};
    if (pdf->mode != JPG2PDF_MODE_WRAP)
        return PDF_INVALID_MODE_ERROR;
    // fclose() writes what is still buffered, so its result counts. release() keeps the handle's
    // destructor from closing the stream a second time.
    return pdf->writer.end() && std::fclose(pdf->fp.release()) == 0 ? 0 : PDF_FILE_CREATION_ERROR;
}

// --- a document that is sent

pdf_buf_id_t::pdf_buf_id_t(pdf_output::sink take)
    : take{std::move(take)}, writer{[this](byte_span bytes) {
          // Short texts gather in pdfBuf. It is emptied before bytes that don't fit, which keeps
          // the document in order; bytes larger than the whole buffer then go straight to the
          // sink.
          if (pdfLen + bytes.size() > sizeof pdfBuf && !hand_out())
              return false;
          if (bytes.size() > sizeof pdfBuf)
              return this->take(bytes);
          std::ranges::copy(bytes, pdfBuf + pdfLen);
          pdfLen += static_cast<std::uint32_t>(bytes.size());
          return true;
      }}
{
}

bool pdf_buf_id_t::hand_out()
{
    // The buffer counts as empty even if the sink fails. With nothing buffered the sink gets an
    // empty span, and must return true for it.
    return take({pdfBuf, std::exchange(pdfLen, 0)});
}

pdf_buf_id_t *jpg2pdf_wrap_init_buf(pdf_output::sink take)
{
    mem_owner<pdf_buf_id_t> pdf{new (mem_system) pdf_buf_id_t{std::move(take)}};
    // Null means that memory was short or that the sink refused the document's start.
    return pdf && pdf->writer.begin() && pdf->hand_out() ? pdf.release() : nullptr;
}

void jpg2pdf_wrap_append_buf(const void *data, std::uint32_t length, pdf_buf_id_t *pdf)
{
    DBG_ASSERT(pdf);
    byte_span left{static_cast<const std::uint8_t *>(data), length};
    while (!left.empty() && pdf->is_image_whole) {
        const std::uint32_t number = pdf->imgLen / jpg2pdf_block_size,
                            used = pdf->imgLen % jpg2pdf_block_size;
        // A block is allocated only when the first byte for it arrives. An image that fills the
        // last block exactly still fits, as the loop ends before it asks for another.
        if (used == 0 && number < jpg2pdf_most_blocks)
            pdf->imgBuf[number].reset(new (mem_system) std::uint8_t[jpg2pdf_block_size]);
        // Once this is false, further appends do nothing until jpg2pdf_wrap_add_image_buf()
        // reports the error and resets it.
        pdf->is_image_whole = number < jpg2pdf_most_blocks && pdf->imgBuf[number];
        if (!pdf->is_image_whole)
            return;
        const std::size_t count = std::min<std::size_t>(left.size(), jpg2pdf_block_size - used);
        std::memcpy(pdf->imgBuf[number].get() + used, left.data(), count);
        pdf->imgLen += static_cast<std::uint32_t>(count);
        left = left.subspan(count);
    }
}

int jpg2pdf_wrap_add_image_buf(std::uint32_t width, std::uint32_t height, std::uint8_t color,
                               std::uint32_t dpi, pdf_buf_id_t *pdf)
{
    DBG_ASSERT(pdf);
    // Both fields are reset before anything can fail, so the next image starts afresh.
    std::uint32_t left = std::exchange(pdf->imgLen, 0);
    const bool is_whole = std::exchange(pdf->is_image_whole, true);
    if (is_whole)
        pdf->writer.begin_page(
            {.width = width, .height = height, .color = color, .length = left, .dpi = dpi});
    // Visits all blocks even after a failure, because this is also where they are freed. Only the
    // last block in use is partly filled: block size + 10 bytes give counts of a full block, 10,
    // then 0.
    for (mem_owner<std::uint8_t> &block : pdf->imgBuf) {
        const std::uint32_t count = std::min(left, jpg2pdf_block_size);
        if (is_whole && count > 0)
            pdf->writer.write({block.get(), count});
        block.reset();
        left -= count;
    }
    return page_result(is_whole && pdf->writer.end_page() && pdf->hand_out());
}

// Unlike jpg2pdf_wrap_close(), this leaves the handle to the caller, who must still free it.
int jpg2pdf_wrap_close_buf(pdf_buf_id_t *pdf)
{
    if (!pdf)
        return -1;
    return page_result(pdf->writer.end() && pdf->hand_out());
}
