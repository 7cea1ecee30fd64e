/*
 * Regroups blocks of rows into bands of copy_band_rows and passes them to `send_`. A block that
 * already makes a band goes on uncopied; others are gathered in `band_`. `taken_` counts the
 * page's rows so far, `filled_` those waiting in the band.
 */
#include "common/copy/application/copy_bands.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/base/memory/mlimiter.h"

copy_bands::copy_bands(std::uint32_t bytes_per_row, std::uint32_t rows, receiver send,
                       std::function<bool()> wait)
    : bytes_per_row_{bytes_per_row}, rows_{rows}, send_{std::move(send)}, wait_{std::move(wait)}
{
}

bool copy_bands::take(std::uint8_t *data, std::uint32_t rows, bool is_last)
{
    // Frees the block on every return, unless it is released to `send_`.
    mem_owner<std::uint8_t> owned{data};
    if (taken_ >= rows_ || (rows == 0 && filled_ == 0))
        return true;
    // Cuts what exceeds the page: with 90 of 100 rows taken, a block of 16 gives 10 and is the
    // last.
    if (rows >= rows_ - taken_) {
        rows = rows_ - taken_;
        is_last = true;
    }
    taken_ = is_last ? rows_ : taken_ + rows;
    if (filled_ == 0 && (rows == copy_band_rows || (is_last && rows < copy_band_rows))) {
        send_(owned.release(), rows, is_last);
        return true;
    }
    return append(data, rows, is_last);
}

bool copy_bands::append(const std::uint8_t *data, std::uint32_t rows, bool is_last)
{
    // With bands of 16 rows and 12 waiting, a last block of 10 sends 16, then 6 marked as the end.
    // An empty last block still sends what waits.
    while (rows > 0 || (is_last && filled_ > 0)) {
        if (!make_room())
            return false;
        std::uint32_t count = std::min(rows, copy_band_rows - filled_);
        std::memcpy(band_.get() + filled_ * bytes_per_row_, data, count * bytes_per_row_);
        data += count * bytes_per_row_;
        rows -= count;
        filled_ += count;
        bool ends = is_last && rows == 0;
        if (filled_ == copy_band_rows || ends)
            send_(band_.release(), std::exchange(filled_, 0u), ends);
    }
    return true;
}

bool copy_bands::make_room()
{
    static mlimiter_t *const limiter = mlimiter_by_name("scan");
    // Tries again after each wait, until `wait_` returns false.
    while (!band_) {
        mlimiter_start(limiter);
        band_.reset(static_cast<std::uint8_t *>(
            mem_malloc_for_dma(limiter, copy_band_rows * bytes_per_row_)));
        mlimiter_stop(limiter);
        if (!band_ && !wait_())
            return false;
    }
    return true;
}
