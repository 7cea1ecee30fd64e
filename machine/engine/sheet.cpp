#include "machine/engine/sheet.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace machine {
namespace {

constexpr std::uint64_t high_bits_of_pairs = 0xAAAAAAAAAAAAAAAA;

// The sum of the dots in a word. Of a dot of 2 bits, the higher one counts twice.
unsigned sum_of_word(std::uint64_t word, unsigned bits_per_dot)
{
    if (word == 0)
        return 0;
    return std::popcount(word) + (bits_per_dot == 2 ? std::popcount(word & high_bits_of_pairs) : 0);
}

// A mask of a byte's first `count` (0 to 7) bits, which are its most significant ones.
std::uint8_t first_bits(unsigned count)
{
    return static_cast<std::uint8_t>(0xFF00 >> count);
}

// Copies `from` to `to`, `shift` (0 to 7) bits further right. What doesn't fit is dropped.
void copy_shifted(std::span<const std::uint8_t> from, std::span<std::uint8_t> to, unsigned shift)
{
    std::size_t count = std::min(from.size(), to.size());
    if (shift == 0) {
        std::memcpy(to.data(), from.data(), count);
        return;
    }
    to[0] = from[0] >> shift;
    for (std::size_t i = 1; i < count; ++i)
        to[i] = static_cast<std::uint8_t>((from[i - 1] << 8 | from[i]) >> shift);
    if (count < to.size())
        to[count] = static_cast<std::uint8_t>(from[count - 1] << 8 >> shift);
}

// Clears all bits but those from `first` up to `end`, which lies inside the row.
void keep_bits(std::span<std::uint8_t> row, std::size_t first, std::size_t end)
{
    std::memset(row.data(), 0, first / 8);
    row[first / 8] &= 0xFF >> first % 8;
    row[end / 8] &= first_bits(end % 8);
    std::memset(row.data() + end / 8 + 1, 0, row.size() - end / 8 - 1);
}

}  // namespace

std::uint64_t sum_of_dots(std::span<const std::uint8_t> dots, std::size_t count,
                          unsigned bits_per_dot)
{
    std::size_t bits = count * bits_per_dot;
    std::uint64_t sum = 0;
    std::size_t at = 0;
    for (; at + sizeof(std::uint64_t) <= bits / 8; at += sizeof(std::uint64_t)) {
        std::uint64_t word;
        std::memcpy(&word, &dots[at], sizeof word);
        sum += sum_of_word(word, bits_per_dot);
    }
    for (; at < bits / 8; ++at)
        sum += sum_of_word(dots[at], bits_per_dot);
    if (bits % 8 != 0)
        sum += sum_of_word(dots[at] & first_bits(bits % 8), bits_per_dot);
    return sum;
}

void sheet::print_row(unsigned x, unsigned y, std::span<const std::uint8_t> dots, unsigned count)
{
    if (y < unprintable_edge || y + unprintable_edge >= size_.length ||
        size_.width <= unprintable_edge)
        return;
    unsigned first = std::max(x, unprintable_edge);
    unsigned end = std::min(x + count, size_.width - unprintable_edge);
    if (first >= end)
        return;
    auto line = std::span{dots_}.subspan(y * row_bytes(), row_bytes());
    copy_shifted(dots, line.subspan(x * bits_ / 8), x * bits_ % 8);
    keep_bits(line, first * bits_, end * bits_);
}

bool sheet::erase_row(unsigned y)
{
    bool had_toner = sum_of_dots(row(y), size_.width, bits_) != 0;
    std::memset(&dots_[y * row_bytes()], 0, row_bytes());
    return had_toner;
}

std::uint64_t sheet::toner() const
{
    return sum_of_dots(dots_, dots_.size() * 8 / bits_, bits_);
}

}  // namespace machine
