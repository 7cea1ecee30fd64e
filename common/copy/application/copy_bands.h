// copy_bands.h: cuts the rows of a scanned page into bands of 64 rows; the last one may be shorter.
// Rows are copied only where they don't come as whole bands already.
#pragma once

#include <cstdint>
#include <functional>

#include "common/base/memory/memory.h"

constexpr std::uint32_t copy_band_rows = 64;

// The nearest height that is made of whole bands.
constexpr std::uint32_t copy_round_to_bands(std::uint32_t rows)
{
    return (rows + copy_band_rows / 2) / copy_band_rows * copy_band_rows;
}

class copy_bands {
public:
    // Takes the band over, which mem_free() frees.
    using receiver = std::function<void(std::uint8_t *band, std::uint32_t rows, bool is_last)>;

    // The memory comes from the "scan" limiter. When it is short, `wait` is asked to wait a moment;
    // false gives up.
    copy_bands(std::uint32_t bytes_per_row, std::uint32_t rows, receiver send,
               std::function<bool()> wait);

    // Takes the buffer over. Rows beyond the page's are dropped. False: memory stayed short.
    bool take(std::uint8_t *data, std::uint32_t rows, bool is_last);

    // How many rows have come. After the last ones it is the page's height, even if some
    // never came.
    std::uint32_t rows_taken() const { return taken_; }

private:
    bool append(const std::uint8_t *data, std::uint32_t rows, bool is_last);
    bool make_room();

    const std::uint32_t bytes_per_row_;
    const std::uint32_t rows_;
    receiver send_;
    std::function<bool()> wait_;
    std::uint32_t taken_ = 0;
    mem_owner<std::uint8_t> band_;
    std::uint32_t filled_ = 0;
};
