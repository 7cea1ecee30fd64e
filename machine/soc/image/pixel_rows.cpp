/*
 * Converts rows of pixels between their packed form and one byte per pixel, and changes their
 * depth and width in place. unpack_row() and pack_row() choose a kernel compiled for the depth, so
 * the shifts in the inner loops are constants. A row doesn't record its depth, so the caller must
 * pass the one that it has now.
 */
#include "machine/soc/image/pixel_rows.h"

#include <array>
#include <bit>
#include <numeric>

namespace machine {
namespace {

template <unsigned depth>
void unpack(const std::byte *__restrict packed, std::size_t bytes, std::uint8_t *__restrict pixels)
{
    constexpr unsigned per_byte = 8 / depth;
    for (std::size_t i = 0; i < bytes; ++i) {
        for (unsigned k = 0; k < per_byte; ++k)
            pixels[i * per_byte + k] =
                static_cast<std::uint8_t>(packed[i] >> (8 - depth * (k + 1))) &
                highest_level(depth);
    }
}

template <unsigned depth>
void pack(const std::uint8_t *__restrict pixels, std::size_t bytes, std::byte *__restrict packed)
{
    constexpr unsigned per_byte = 8 / depth;
    for (std::size_t i = 0; i < bytes; ++i) {
        std::uint8_t byte = 0;
        // A level must fit the depth, as nothing masks it here: a 4 at depth 2 would set a bit of
        // the pixel before it.
        for (unsigned k = 0; k < per_byte; ++k)
            byte = static_cast<std::uint8_t>(byte << depth | pixels[i * per_byte + k]);
        packed[i] = std::byte{byte};
    }
}

}  // namespace

void unpack_row(std::span<const std::byte> packed, unsigned depth, pixel_row &row)
{
    static constexpr std::array kernels = {unpack<1>, unpack<2>, unpack<4>, unpack<8>};
    row.resize(packed.size() * 8 / depth);
    // The trailing zeros of the depth are the index: 4 is 0b100, which selects kernel 2.
    kernels[std::countr_zero(depth)](packed.data(), packed.size(), row.data());
}

void pack_row(const pixel_row &row, unsigned depth, std::span<std::byte> packed)
{
    static constexpr std::array kernels = {pack<1>, pack<2>, pack<4>, pack<8>};
    kernels[std::countr_zero(depth)](row.data(), packed.size(), packed.data());
}

void change_depth(pixel_row &row, unsigned depth, unsigned new_depth)
{
    if (depth == new_depth)
        return;
    unsigned top = highest_level(depth);
    std::array<std::uint8_t, 256> nearest{};
    // Adding top / 2 rounds to the nearest level. From depth 8 to 1, level 127 gives 254 / 255 = 0
    // and level 128 gives 255 / 255 = 1.
    for (unsigned level = 0; level <= top; ++level)
        nearest[level] =
            static_cast<std::uint8_t>((level * highest_level(new_depth) + top / 2) / top);
    for (std::uint8_t &pixel : row)
        pixel = nearest[pixel];
}

void widen_row(pixel_row &row, std::size_t width, std::size_t new_width)
{
    if (width == 0 || new_width <= width)
        return;
    row.resize(new_width);
    // From the right, so that no pixel is overwritten before it is read.
    constexpr unsigned fraction_bits = 32;
    // Rounded up, since a truncated step falls just short at exact multiples: from 3 to 9 pixels,
    // x = 3 must read pixel 1 but would read pixel 0.
    std::uint64_t step = ((std::uint64_t{width} << fraction_bits) + new_width - 1) / new_width;
    std::uint8_t *pixels = row.data();
    for (std::size_t x = new_width; x-- > 0;)
        pixels[x] = pixels[x * step >> fraction_bits];
}

std::uint32_t sum_of_levels(const pixel_row &row)
{
    return std::accumulate(row.begin(), row.end(), 0u);
}

}  // namespace machine
