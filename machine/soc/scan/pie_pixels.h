// pie_pixels.h: what the stages of PIE do to one row of samples.
//
// A sample has 10 bits. Chroma is stored around the middle of that range. A colour row has three
// planes: red, green and blue, or Y, Cb and Cr.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace machine {

using pie_sample = std::int16_t;
using pie_plane = std::span<pie_sample>;
using pie_planes = std::array<pie_plane, 3>;

constexpr int pie_levels = 1024;
constexpr int pie_brightest = pie_levels - 1;
constexpr int pie_chroma_zero = pie_levels / 2;

// White stays white.
constexpr pie_sample pie_widen_byte(std::uint32_t byte)
{
    return static_cast<pie_sample>(byte << 2 | byte >> 6);
}

// `sample_bytes` is 1 or 2.
void pie_unpack(std::span<const std::byte> from, unsigned sample_bytes, pie_plane to);

// to = (row * (32 - share) + other * share + rounding) >> 5
void pie_mix(std::span<const pie_sample> row, std::span<const pie_sample> other, int share,
             int rounding, pie_plane to);

using pie_curve = std::array<pie_sample, pie_levels>;
void pie_apply(const pie_curve &curve, pie_plane row);

// to[i] = (factors[i] * from + offsets[i]) >> shift
struct pie_matrix {
    std::array<std::int16_t, 9> factors;
    std::array<std::int32_t, 3> offsets;
    unsigned shift;

    bool is_unit() const;
};
void pie_apply(const pie_matrix &matrix, const pie_planes &row);

// The kernel has 5 x 5 factors, of which the upper left 3 x 3 are given: the others mirror them.
//
//     F = (sum of factors * samples >> shift) * scale >> scale_fraction_bits
//     result = sample + change[F - sample]
struct pie_kernel {
    static constexpr std::size_t rows = 5;
    static constexpr std::size_t margin = rows / 2;
    static constexpr unsigned scale_fraction_bits = 11;

    std::array<std::int16_t, 9> corner;
    unsigned shift;
    std::int16_t scale;
    std::array<pie_sample, 2 * pie_levels> change;  // for differences from -1024 on

    bool changes_nothing() const;
};

// Rows for a kernel have pie_kernel::margin samples more at each side than `to`, which may lie in
// the first of them.
class pie_filter {
public:
    void apply(const pie_kernel &kernel,
               const std::array<const pie_sample *, pie_kernel::rows> &rows, pie_plane to);

private:
    std::vector<pie_sample> outer_, inner_, middle_, filtered_;
};

// The order of the bytes in memory.
enum class pie_format : unsigned { mono = 0, rgb = 1, rgbx = 2, xrgb = 3 };
constexpr std::size_t pie_bytes_per_pixel(pie_format format)
{
    return format == pie_format::mono ? 1 : format == pie_format::rgb ? 3 : 4;
}
// Keeps the upper 8 bits of each sample. Writes only as many pixels as `to` has room for.
void pie_pack(const pie_planes &row, pie_format format, std::span<std::byte> to);

}  // namespace machine
