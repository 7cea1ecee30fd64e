/*
 * Compresses the rows of a scan to JPEG and puts the result into the job's page queue, as a file
 * for each page or wrapped into one PDF. The compressor is opened with the first page and the PDF
 * with the first compressed data. Rows enter through add_rows(), and the compressor hands its
 * output to take_data() and take_last_data(). Those return nothing, so they note a failure in
 * has_failed_, which add_rows(), end_page() and end_job() report. drop() has to run before the
 * next begin_job(), which doesn't close what an earlier job left open.
 */
#include "common/services/jobs/scan/smjob_sif_image.h"

#include <algorithm>
#include <utility>

#include "common/imaging/jpeg/jpeg_strip_compress.h"
#include "common/scan/client/jpeg_quality.h"
#include "common/scan/client/page_queue.h"
#include "common/services/jobs/smjob_log.h"

namespace {

constexpr std::uint32_t longest_piece = 64 * 1024;  // of what the client is sent at a time

}  // namespace

void smjob_sif_image::begin_job(page_queue &pages, const format &format)
{
    // Only a pointer is kept, so the queue has to outlast the job, up to drop().
    pages_ = &pages;
    format_ = format;
    // drop() leaves this set, so a new job has to clear it.
    has_failed_ = false;
}

// --- a page

bool smjob_sif_image::begin_page(const scan_page_size &size)
{
    size_ = size;
    return compressor_ || open_compressor();
}

// One compressor serves all pages of the job.
bool smjob_sif_image::open_compressor()
{
    SMJOB_LOG(LOG_DEBUG, "[%s] jpeg_open_first enter\n ", __func__);
    auto height = static_cast<int>(format_.height);
    auto dpi = static_cast<int>(format_.dpi);
    compressor_ = jpeg_strip_compress_open();
    // Height and width are those asked for, not the scanner's, and hold for the whole job. A page
    // lower than a strip gets a strip of its own height. 24 bits per pixel give 3 components, 8
    // give 1.
    if (!compressor_ ||
        !jpeg_strip_compress_init(compressor_, height, std::min(jpeg_scan_strip_height, height),
                                  static_cast<int>(format_.width), dpi,
                                  static_cast<std::uint8_t>(size_.bits_per_pixel / 8),
                                  scan_jpeg_quality)) {
        SMJOB_LOG(LOG_ERR, "[%s] : jpeg_strip_compress_init  ERROR!!!!\n", __func__);
        // A compressor that opened but couldn't be set up stays in compressor_, for drop() to
        // close.
        return false;
    }
    // The callbacks hold this object's address, so it must not move while the compressor is open.
    jpeg_strip_compress_set_callbacks(
        compressor_, [this](const void *data, std::uint32_t length) { take_data(data, length); },
        [this](const void *data, std::uint32_t length) { take_last_data(data, length); });
    return true;
}

bool smjob_sif_image::add_rows(const scan_rows &rows)
{
    if (!jpeg_strip_compress_run(compressor_, rows.data, static_cast<int>(size_.padded_pixels),
                                 static_cast<int>(rows.rows), rows.last)) {
        SMJOB_LOG(LOG_ERR, "%s error: hw strip compress gets some troubles\n", __func__);
        has_failed_ = true;
    }
    // Covers failures of the callbacks too, not just of this run.
    return !has_failed_;
}

bool smjob_sif_image::end_page()
{
    jpeg_strip_compress_restart(compressor_);
    return !has_failed_;
}

// --- what the compressor gives

void smjob_sif_image::take_data(const void *data, std::uint32_t length)
{
    if (has_failed_)
        return;
    if (!format_.is_pdf) {
        has_failed_ = !queue(data, length);
        return;
    }
    // A PDF job without any data thus never opens a document, and end_job() has nothing to close.
    if (!pdf_) {
        pdf_.reset(jpg2pdf_wrap_init_buf([this](byte_span bytes) {
            return queue(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
        }));
    }
    if (pdf_) {
        jpg2pdf_wrap_append_buf(data, length, pdf_.get());
        return;
    }
    SMJOB_LOG(LOG_ERR, "couldn't init the wraper handle for PDF buf.\n");
    has_failed_ = true;
}

void smjob_sif_image::take_last_data(const void *data, std::uint32_t length)
{
    take_data(data, length);
    if (has_failed_)
        return;
    if (!format_.is_pdf) {
        // A JPEG page is a file of its own and ends in the queue here. A PDF goes on until
        // end_job().
        has_failed_ = !pages_->end_page();
        return;
    }
    // A document without that page would pass for a whole one.
    if (jpg2pdf_wrap_add_image_buf(format_.width, format_.height,
                                   format_.is_color ? pdf_rgb : pdf_grey, format_.dpi,
                                   pdf_.get()) != 0) {
        SMJOB_LOG(LOG_ERR, "jpg2pdf_wrap_add_image_buf failed.\n");
        has_failed_ = true;
    }
}

bool smjob_sif_image::queue(const void *data, std::uint32_t length)
{
    auto *bytes = static_cast<const std::uint8_t *>(data);
    while (length > 0) {
        // 150000 bytes go out as 65536, 65536 and 18928. If a piece is refused, those before it
        // have already been queued.
        std::uint32_t piece = std::min(length, longest_piece);
        if (!pages_->put_copy(bytes, piece))
            return false;
        bytes += piece;
        length -= piece;
    }
    return true;
}

// --- the end

bool smjob_sif_image::end_job()
{
    if (has_failed_)
        return false;
    if (!pdf_)
        return true;
    // Closing completes the PDF through queue(), so it has to come before the end of the page.
    if (jpg2pdf_wrap_close_buf(pdf_.get()) != 0) {
        SMJOB_LOG(LOG_ERR, "jpg2pdf_wrap_close_buf failed.\n");
        return false;
    }
    return pages_->end_page();
}

void smjob_sif_image::drop()
{
    has_failed_ = true;  // what the compressor still gives is dropped
    if (compressor_)
        jpeg_strip_compress_close(std::exchange(compressor_, nullptr));
    // pages_ is cleared last, because queue() uses it without a check.
    pdf_.reset();
    pages_ = nullptr;
}
