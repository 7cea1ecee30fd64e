/*
 * Couples a strip compressor to a file that it creates: begin() hooks write() up to the
 * compressor, so coded pieces reach the file from within add_rows() and end(). Failures of the
 * file and of the compressor meet in `has_failed_`, which stops further writes. The last piece
 * sets `is_complete_`, without which end() doesn't keep the file.
 */
#include "common/imaging/jpeg/jpeg_page_file.h"

#include <algorithm>
#include <utility>

#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/files/syscalls/gloss.h"
#include "common/imaging/jpeg/jpeg_strip_compress.h"

bool jpeg_page_file::begin(std::string path, const format &format)
{
    drop();
    path_ = std::move(path);
    is_complete_ = false;
    file_ = gloss_creat(path_.c_str());
    has_failed_ = file_ < 0;
    if (has_failed_)
        return false;
    compressor_ = jpeg_strip_compress_open();
    // init() wants a strip no higher than the page, so a page of 10 rows gets strips of 10 instead
    // of 16.
    has_failed_ =
        !compressor_ ||
        !jpeg_strip_compress_init(
            compressor_, format.height, std::min(jpeg_scan_strip_height, format.height),
            format.width, format.dpi, static_cast<std::uint8_t>(format.planes), format.quality);
    if (has_failed_)
        return false;
    auto take = [this](const void *data, std::uint32_t length) {
        write({static_cast<const std::uint8_t *>(data), length});
    };
    auto take_last = [this, take](const void *data, std::uint32_t length) {
        take(data, length);
        is_complete_ = true;
    };
    jpeg_strip_compress_set_callbacks(compressor_, take, take_last);
    return true;
}

bool jpeg_page_file::add_rows(const void *data, int row_pixels, int rows, bool is_last)
{
    if (!has_failed_ && !jpeg_strip_compress_run(compressor_, data, row_pixels, rows, is_last))
        has_failed_ = true;
    // A write that failed during the run counts here, even if the run itself returned 1.
    return !has_failed_;
}

bool jpeg_page_file::end()
{
    // The restart ends a page whose last row was never announced. One without rows yields no last
    // piece and stays incomplete.
    if (!has_failed_ && !is_complete_)
        jpeg_strip_compress_restart(compressor_);
    // The -1 keeps drop() from closing the file again, even when this close fails.
    const bool is_whole =
        !has_failed_ && is_complete_ && gloss_close(std::exchange(file_, -1)) == 0;
    if (is_whole)
        path_.clear();  // drop() would delete the file
    drop();
    return is_whole;
}

void jpeg_page_file::drop()
{
    has_failed_ = true;
    if (compressor_)
        jpeg_strip_compress_close(std::exchange(compressor_, nullptr));
    if (file_ >= 0)
        gloss_close(std::exchange(file_, -1));
    if (!path_.empty())
        gloss_unlink(std::exchange(path_, {}).c_str());
}

void jpeg_page_file::write(byte_span coded)
{
    if (has_failed_)
        return;
    const auto size = static_cast<int>(coded.size());
    has_failed_ = gloss_write(file_, coded.data(), coded.size()) != size;
    if (has_failed_)
        JPEG_ERROR("%s: no room for %d bytes\n", path_.c_str(), size);
}
