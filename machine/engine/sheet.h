// sheet.h: a sheet of paper and the toner on it, at 600 dots an inch.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace machine {

constexpr unsigned dots_per_inch = 600;

constexpr unsigned dots_of_mm(double millimetres)
{
    return static_cast<unsigned>(millimetres * dots_per_inch / 25.4 + 0.5);
}

// In dots: across the paper path, and along it.
struct paper_size {
    unsigned width = 0;
    unsigned length = 0;

    bool operator==(const paper_size &) const = default;
};

// The sum of the values of the first `count` packed dots.
std::uint64_t sum_of_dots(std::span<const std::uint8_t> dots, std::size_t count,
                          unsigned bits_per_dot);

// Rows are packed from the most significant bit on. A dot of 0 is white paper, and the highest
// value (1 or 3) is black.
class sheet {
public:
    // No toner reaches so many dots at each edge.
    static constexpr unsigned unprintable_edge = 96;

    explicit sheet(paper_size size, unsigned bits_per_dot = 1)
        : size_{size}, bits_{bits_per_dot}, dots_(row_bytes() * size.length)
    {
    }

    paper_size size() const { return size_; }
    unsigned bits_per_dot() const { return bits_; }
    std::size_t row_bytes() const { return (std::size_t{size_.width} * bits_ + 7) / 8; }

    std::span<const std::uint8_t> row(unsigned y) const
    {
        return std::span{dots_}.subspan(y * row_bytes(), row_bytes());
    }
    unsigned dot(unsigned x, unsigned y) const
    {
        unsigned bit = x * bits_;
        return row(y)[bit / 8] >> (8 - bits_ - bit % 8) & ((1u << bits_) - 1);
    }

    // Replaces row `y` with `count` packed dots from column `x` on, as far as they are printable.
    void print_row(unsigned x, unsigned y, std::span<const std::uint8_t> dots, unsigned count);
    // Returns whether there was toner on the row.
    bool erase_row(unsigned y);
    // The sum of all dots' values.
    std::uint64_t toner() const;

    bool operator==(const sheet &) const = default;

private:
    paper_size size_;
    unsigned bits_;
    std::vector<std::uint8_t> dots_;
};

}  // namespace machine
