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
constexpr std::uint32_t most_text_of_a_page = 1024;  // without a name

std::string_view name_of(const char *path)
{
    const std::string_view text = path ? path : "";
    return text.substr(text.rfind('/') + 1);
}

// Leaves the file at its start.
bool jpg2pdf_read_jpeg_header(std::FILE *file, pdf_image &image)
{
    libjpeg_reader reader;
    const bool is_read = reader.trap.run([&] {
        jpeg_stdio_src(&reader, file);
        jpeg_read_header(&reader, TRUE);
    });
    image.width = reader.image_width;
    image.height = reader.image_height;
    image.color = reader.jpeg_color_space;
    return is_read && std::fseek(file, 0, SEEK_SET) == 0;
}

int page_result(bool is_written)
{
    return is_written ? 0 : PDF_IMG_PAGE_CREATION_ERROR;
}

// A full volume shows only when the stream's buffer is written.
int finish_page(pdf_id_t &pdf)
{
    if (pdf.writer.end_page() && std::fflush(pdf.fp.get()) == 0)
        return 0;
    pdf.writer.fail();
    return PDF_IMG_PAGE_CREATION_ERROR;
}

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
    static constexpr const char *names[] = {
        "PDF_HANDLE_INIT_ERROR",         "PDF_INVALID_MODE_ERROR", "PDF_FILE_CREATION_ERROR",
        "PDF_IMG_PAGE_CREATION_ERROR",   "PDF_FILE_OPEN_ERROR",    "PDF_INVALID_FILE_ERROR ",
        "PDF_INTERNAL_ALLOCATION_ERROR", "PDF_MEDIA_FORMAT_ERROR", "PDF_FILE_NOT_FOUND_ERROR",
        "PDF_SOURCE_DATA_READ_ERROR",
    };
    const std::size_t index = PDF_HANDLE_INIT_ERROR - error;
    return index < std::size(names) ? names[index] : "";
}

input_file::input_file(const char *path)
{
    gloss_stat_t status;
    if (gloss_stat(path, &status) != 0) {
        error = PDF_FILE_NOT_FOUND_ERROR;
        return;
    }
    size = status.size;
    stream.reset(gloss_fopen(path, "rb"));
    error = stream ? 0 : PDF_FILE_OPEN_ERROR;
}

pdf_id_t::pdf_id_t(file_owner file, jpg2pdf_mode mode)
    : fp{std::move(file)}, mode{mode}, writer{[this](byte_span bytes) {
          return std::fwrite(bytes.data(), 1, bytes.size(), fp.get()) == bytes.size();
      }}
{
}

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
    pdf.reset();
    file.reset();
    gloss_unlink(pdf_filename);
    return nullptr;
}

int jpg2pdf_wrap_add_image(const void *img_buffer, std::uint32_t length, std::uint32_t width,
                           std::uint32_t height, std::uint8_t color, const char *path,
                           pdf_id_t *pdf)
{
    DBG_ASSERT(img_buffer && pdf);
    if (pdf->mode != JPG2PDF_MODE_WRAP)
        return PDF_INVALID_MODE_ERROR;
    pdf->writer.begin_page({width, height, color, length, name_of(path)});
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
    for (std::size_t left = file.size; left > 0;) {
        const std::size_t count =
            std::fread(block, 1, std::min(left, sizeof block), file.stream.get());
        if (count == 0) {
            pdf->writer.fail();
            return PDF_SOURCE_DATA_READ_ERROR;
        }
        if (!pdf->writer.write({block, count}))
            break;
        left -= count;
    }
    return finish_page(*pdf);
}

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
    const mem_owner<pdf_id_t> owner{pdf};
    if (pdf->mode != JPG2PDF_MODE_WRAP)
        return PDF_INVALID_MODE_ERROR;
    return pdf->writer.end() && std::fclose(pdf->fp.release()) == 0 ? 0 : PDF_FILE_CREATION_ERROR;
}

// --- in memory

pdf_buf_id_t::pdf_buf_id_t()
    : pdfBuf{new (mem_system) std::uint8_t[jpg2pdf_buffer_size]},
      imgBuf{new (mem_system) std::uint8_t[jpg2pdf_buffer_size]}, writer{[this](byte_span bytes) {
          if (pdfLen + bytes.size() > jpg2pdf_buffer_size)
              return false;
          std::ranges::copy(bytes, pdfBuf.get() + pdfLen);
          pdfLen += static_cast<std::uint32_t>(bytes.size());
          return true;
      }}
{
}

pdf_buf_id_t *jpg2pdf_wrap_init_buf()
{
    mem_owner<pdf_buf_id_t> pdf{new (mem_system) pdf_buf_id_t};
    return pdf && pdf->pdfBuf && pdf->imgBuf && pdf->writer.begin() ? pdf.release() : nullptr;
}

void jpg2pdf_wrap_append_buf(const void *data, std::uint32_t length, pdf_buf_id_t *pdf)
{
    DBG_ASSERT(pdf && pdf->imgBuf);
    if (std::uint64_t{pdf->imgLen} + length > jpg2pdf_buffer_size) {
        pdf->imgLen = jpg2pdf_buffer_size + 1;
        return;
    }
    std::memcpy(pdf->imgBuf.get() + pdf->imgLen, data, length);
    pdf->imgLen += length;
}

int jpg2pdf_wrap_add_image_buf(std::uint32_t width, std::uint32_t height, std::uint8_t color,
                               pdf_buf_id_t *pdf)
{
    DBG_ASSERT(pdf && pdf->pdfBuf);
    const std::uint32_t length = std::exchange(pdf->imgLen, 0);
    if (!pdf->imgBuf)
        return PDF_INVALID_MODE_ERROR;  // it has been closed
    if (std::uint64_t{pdf->pdfLen} + most_text_of_a_page + length > jpg2pdf_buffer_size)
        return PDF_IMG_PAGE_CREATION_ERROR;
    pdf->writer.begin_page({width, height, color, length});
    pdf->writer.write({pdf->imgBuf.get(), length});
    return page_result(pdf->writer.end_page());
}

int jpg2pdf_wrap_close_buf(pdf_buf_id_t *pdf)
{
    if (!pdf)
        return -1;
    pdf->imgBuf.reset();
    return page_result(pdf->writer.end());
}
