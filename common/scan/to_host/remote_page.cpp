/*
 * Compresses the strips of a page to JPEG and keeps the compressor's output as a list of memory
 * pieces, whose summed length is known once the page has ended. The calls run begin(), add() for
 * each strip, end(), and drop() when the file is no longer needed. A failure in any step sets one
 * shared flag; output after that is discarded, and add() and end() return the flag.
 */
#include "common/scan/to_host/remote_page.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/imaging/jpeg/jpeg_strip_compress.h"
#include "common/scan/client/jpeg_quality.h"
#include "common/scan/support/scanlog.h"

bool remote_page::begin(const scan_page_size &size, std::uint32_t dpi)
{
    drop();
    size_ = size;
    rows_ = 0;
    has_failed_ = !open_compressor(size, dpi);
    if (has_failed_)
        scanlog_print1("%s jpeg init err,Abort !!\n", __func__);
    return !has_failed_;
}

bool remote_page::open_compressor(const scan_page_size &size, std::uint32_t dpi)
{
    const auto rows = static_cast<int>(size.rows);
    compressor_ = jpeg_strip_compress_open();
    // A page with fewer rows than jpeg_scan_strip_height is announced as one strip of its own
    // height.
    if (!compressor_ || !jpeg_strip_compress_init(
                            compressor_, rows, std::min(jpeg_scan_strip_height, rows),
                            static_cast<int>(size.padded_pixels), static_cast<int>(dpi),
                            static_cast<std::uint8_t>(size.bits_per_pixel / 8), scan_jpeg_quality))
        return false;
    auto take = [this](const void *data, std::uint32_t length) { keep(data, length); };
    jpeg_strip_compress_set_callbacks(compressor_, take, take);
    return true;
}

void remote_page::keep(const void *data, std::uint32_t length)
{
    if (has_failed_ || length == 0)
        return;
    piece kept{mem_owner<void>{mem_malloc(length)}, length};
    if (!kept.data) {
        // A callback has no result to return, so the flag carries the lack of memory to add() or
        // end().
        has_failed_ = true;
        return;
    }
    std::memcpy(kept.data.get(), data, length);
    pieces_.push_back(std::move(kept));
    length_ += length;
}

bool remote_page::add(const scan_rows &strip)
{
    if (!jpeg_strip_compress_run(compressor_, strip.data, static_cast<int>(size_.padded_pixels),
                                 static_cast<int>(strip.rows), strip.last)) {
        scanlog_print1("%s error: hw strip compress gets some troubles\n", __func__);
        has_failed_ = true;
    }
    rows_ += strip.rows;
    return !has_failed_;
}

bool remote_page::end()
{
    jpeg_strip_compress_restart(compressor_);  // ends the file, if no strip was the last one
    close_compressor();
    return !has_failed_;
}

void remote_page::close_compressor()
{
    // The pointer is cleared along with the close, so drop() after end() doesn't close the
    // compressor twice.
    if (compressor_)
        jpeg_strip_compress_close(std::exchange(compressor_, nullptr));
}

void remote_page::drop()
{
    has_failed_ = true;  // what the compressor still gives is dropped
    close_compressor();
    pieces_.clear();
    length_ = 0;
}
