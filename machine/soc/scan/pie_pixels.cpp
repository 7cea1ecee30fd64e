/*
 * Does the arithmetic of the stages on single rows of 10-bit samples: unpacking, mixing, curves,
 * matrices, the 5 x 5 filter and packing. Nearly all of it works in place or into a row it also
 * reads, so the order of reads and writes matters. Results are limited to 0 to 1023, which later
 * steps rely on when they use a sample or a difference as an index.
 */
#include "machine/soc/scan/pie_pixels.h"

#include <algorithm>

namespace machine {
namespace {

constexpr unsigned share_bits = 5;
constexpr int share_of_all = 1 << share_bits;

// Sums of products are cut to 16 bits before they are limited, which the compiler turns into
// instructions for eight samples.
pie_sample limit_short(std::int16_t value)
{
    std::int16_t low = value < 0 ? std::int16_t{0} : value;
    return low > pie_brightest ? std::int16_t{pie_brightest} : low;
}

template <pie_format format>
void pack(const pie_planes &row, std::byte *to, std::size_t width)
{
    constexpr std::size_t pixel = pie_bytes_per_pixel(format);
    constexpr std::size_t first = format == pie_format::xrgb ? 1 : 0;
    // A grey row has empty second and third planes; their pointers are fetched here but not read
    // for mono.
    const pie_sample *red = row[0].data(), *green = row[1].data(), *blue = row[2].data();
    for (std::size_t x = 0; x < width; ++x, to += pixel) {
        to[first] = static_cast<std::byte>(red[x] >> 2);
        if constexpr (format != pie_format::mono) {
            to[first + 1] = static_cast<std::byte>(green[x] >> 2);
            to[first + 2] = static_cast<std::byte>(blue[x] >> 2);
        }
        // The spare byte is cleared: number 3 for rgbx, number 0 for xrgb, where the colours start
        // at 1.
        if constexpr (pixel == 4)
            to[first == 0 ? 3 : 0] = std::byte{0};
    }
}

}  // namespace

void pie_unpack(std::span<const std::byte> from, unsigned sample_bytes, pie_plane to)
{
    const auto *bytes = reinterpret_cast<const std::uint8_t *>(from.data());
    std::size_t width = std::min(to.size(), from.size() / sample_bytes);
    if (sample_bytes == 1) {
        for (std::size_t x = 0; x < width; ++x)
            to[x] = pie_widen_byte(bytes[x]);
    } else {
        // The low byte comes first, and the upper 10 of the 16 bits are kept. Bytes 0x40, 0x80
        // make 0x8040, which gives 513.
        for (std::size_t x = 0; x < width; ++x)
            to[x] = static_cast<pie_sample>((bytes[2 * x + 1] << 8 | bytes[2 * x]) >> 6);
    }
}

void pie_mix(std::span<const pie_sample> row, std::span<const pie_sample> other, int share,
             int rounding, pie_plane to)
{
    // `to` may be the same row as `other`, since each position is read before it is written. With
    // 100 and 200, share 8 and rounding 16, the result is (2400 + 1600 + 16) >> 5 = 125.
    for (std::size_t x = 0; x < to.size(); ++x)
        to[x] = limit_short(static_cast<std::int16_t>(
            (row[x] * (share_of_all - share) + other[x] * share + rounding) >> share_bits));
}

void pie_apply(const pie_curve &curve, pie_plane row)
{
    for (pie_sample &sample : row)
        sample = curve[static_cast<std::size_t>(sample)];
}

bool pie_matrix::is_unit() const
{
    // Fits 16 bits only up to a shift of 14.
    auto one = static_cast<std::int16_t>(1 << shift);
    return factors == std::array<std::int16_t, 9>{one, 0, 0, 0, one, 0, 0, 0, one};
}

void pie_apply(const pie_matrix &matrix, const pie_planes &row)
{
    // Local copies, because factors and samples have the same type: the compiler would otherwise
    // have to expect that a stored sample changes a factor.
    const auto m = matrix.factors;
    const auto offsets = matrix.offsets;
    const unsigned shift = matrix.shift;
    pie_sample *__restrict first = row[0].data();
    pie_sample *__restrict second = row[1].data();
    pie_sample *__restrict third = row[2].data();
    for (std::size_t x = 0, width = row[0].size(); x < width; ++x) {
        // All three are read before the first is written, as each result needs the old values. The
        // planes must not overlap.
        const pie_sample a = first[x], b = second[x], c = third[x];
        first[x] = limit_short(
            static_cast<std::int16_t>((m[0] * a + m[1] * b + m[2] * c + offsets[0]) >> shift));
        second[x] = limit_short(
            static_cast<std::int16_t>((m[3] * a + m[4] * b + m[5] * c + offsets[1]) >> shift));
        third[x] = limit_short(
            static_cast<std::int16_t>((m[6] * a + m[7] * b + m[8] * c + offsets[2]) >> shift));
    }
}

bool pie_kernel::changes_nothing() const
{
    // A middle factor of 512 with shift 9 and scale 2048 passes: (512 >> 9) * 2048 is 1 << 11.
    return std::all_of(corner.begin(), corner.end() - 1, [](int factor) { return factor == 0; }) &&
           (corner.back() >> shift) * scale == 1 << scale_fraction_bits;
}

void pie_filter::apply(const pie_kernel &kernel,
                       const std::array<const pie_sample *, pie_kernel::rows> &rows, pie_plane to)
{
    const std::size_t width = to.size();
    const std::size_t whole = width + 2 * pie_kernel::margin;
    for (auto *sums : {&outer_, &inner_, &middle_, &filtered_})
        sums->resize(whole);

    // Rows, and then columns, at the same distance from the middle share their factors.
    pie_sample *__restrict outer = outer_.data();
    pie_sample *__restrict inner = inner_.data();
    pie_sample *__restrict middle = middle_.data();
    pie_sample *__restrict filtered = filtered_.data();
    // Everything needed from the five rows is taken into the filter's own buffers here, so `to`
    // may be one of them.
    for (std::size_t x = 0; x < whole; ++x) {
        outer[x] = static_cast<pie_sample>(rows[0][x] + rows[4][x]);
        inner[x] = static_cast<pie_sample>(rows[1][x] + rows[3][x]);
        middle[x] = rows[2][x];
    }
    const auto k = kernel.corner;
    const unsigned shift = kernel.shift;
    const std::int16_t scale = kernel.scale;
    auto pair = [](const pie_sample *row, std::size_t left, std::size_t right) {
        return static_cast<pie_sample>(row[left] + row[right]);
    };
    for (std::size_t x = 0; x < width; ++x) {
        // Position x + 2 is the middle, since the rows start two samples early. k[0] counts for
        // four samples, k[2] for two and k[8] for one. With the block's first kernel, a 100 among
        // 200s gives (2432 * 100 - 384 * 200) >> 11 = 81.
        int sum = k[0] * pair(outer, x, x + 4) + k[1] * pair(outer, x + 1, x + 3) +
                  k[2] * outer[x + 2] + k[3] * pair(inner, x, x + 4) +
                  k[4] * pair(inner, x + 1, x + 3) + k[5] * inner[x + 2] +
                  k[6] * pair(middle, x, x + 4) + k[7] * pair(middle, x + 1, x + 3) +
                  k[8] * middle[x + 2];
        auto shifted = static_cast<std::int16_t>(sum >> shift);
        filtered[x] = limit_short(
            static_cast<std::int16_t>(shifted * scale >> pie_kernel::scale_fraction_bits));
    }
    // Points at the entry for 0, so negative differences can be used as an index. Both samples are
    // within 0 to 1023, which keeps it inside the table.
    const pie_sample *change = kernel.change.data() + pie_levels;
    for (std::size_t x = 0; x < width; ++x) {
        pie_sample sample = middle[x + 2];
        to[x] = limit_short(static_cast<std::int16_t>(sample + change[filtered[x] - sample]));
    }
}

void pie_pack(const pie_planes &row, pie_format format, std::span<std::byte> to)
{
    std::size_t width = std::min(row[0].size(), to.size() / pie_bytes_per_pixel(format));
    switch (format) {
    case pie_format::mono:
        return pack<pie_format::mono>(row, to.data(), width);
    case pie_format::rgb:
        return pack<pie_format::rgb>(row, to.data(), width);
    case pie_format::rgbx:
        return pack<pie_format::rgbx>(row, to.data(), width);
    case pie_format::xrgb:
        return pack<pie_format::xrgb>(row, to.data(), width);
    }
}

}  // namespace machine
