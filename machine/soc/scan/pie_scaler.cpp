#include "machine/soc/scan/pie_scaler.h"

#include <algorithm>
#include <utility>

namespace machine {
namespace {

// Weights of rows have 14 bits, so that the compiler can multiply eight samples at a time.
constexpr unsigned weight_shift = 14;
constexpr std::int16_t whole_weight = 1 << weight_shift;

// The shares are taken from the places in the output, so that those of one output sum to 1.
constexpr std::int16_t weight_between(std::uint32_t from, std::uint32_t to)
{
    return static_cast<std::int16_t>((to >> 2) - (from >> 2));
}

// One pixel of the output is the mean of its stretch of the input. The running total has 8 bits
// behind the point and wraps: only differences count.
void average_pixels(std::span<const pie_sample> from, std::uint32_t factor,
                    std::vector<std::uint32_t> &total, pie_plane to)
{
    total.resize(from.size() + 2);
    std::uint32_t sum = 0;
    for (std::size_t x = 0; x < from.size(); ++x) {
        total[x] = sum;
        sum += static_cast<std::uint32_t>(from[x]) << 8;
    }
    total[from.size()] = total[from.size() + 1] = sum;

    auto total_at = [&](std::uint64_t place) {  // 16 bits behind the point, of which 8 count
        place += 1 << 7;
        std::size_t x = std::min<std::size_t>(place >> 16, from.size());
        std::uint32_t part = place >> 8 & 0xFF;
        return total[x] + ((total[x + 1] - total[x]) >> 8) * part;
    };
    // In the input, from one output to the next.
    const std::uint64_t step = (std::uint64_t{1} << 32) / factor;
    std::uint32_t before = 0;
    for (std::size_t x = 0; x < to.size(); ++x) {
        std::uint32_t after = total_at((x + 1) * step);
        std::uint64_t stretch = after - before;  // 8 bits behind the point, and the factor has 16
        to[x] = static_cast<pie_sample>(
            std::min<std::uint64_t>((stretch * factor + (1 << 23)) >> 24, pie_brightest));
        before = after;
    }
}

void interpolate_pixels(std::span<const pie_sample> from, const pie_scaler::settings &how,
                        pie_plane to)
{
    std::size_t last = from.size() - 1;
    std::uint64_t place = how.x_phase;
    for (std::size_t x = 0; x < to.size(); ++x) {
        if (x < how.edge_pixels) {
            to[x] = from[0];
            continue;
        }
        std::size_t left = std::min<std::size_t>(place >> 16, last);
        int share = static_cast<int>(place >> 8 & 0xFF);
        int right = from[std::min(left + 1, last)];
        to[x] = static_cast<pie_sample>(from[left] + (((right - from[left]) * share) >> 8));
        place += how.x_factor;
    }
}

}  // namespace

pie_planes pie_scaler::row_buffer::view(const pie_planes &like, std::size_t width)
{
    pie_planes result;
    for (std::size_t i = 0; i < planes.size() && !like[i].empty(); ++i) {
        planes[i].resize(width);
        result[i] = planes[i];
    }
    return result;
}

void pie_scaler::scale(const settings &how, std::span<const pie_planes> strip, const row_sink &sink)
{
    if (how.bypass) {
        for (const pie_planes &row : strip)
            sink(row);
    } else if (how.interpolates) {
        interpolate(how, strip, sink);
    } else {
        average(how, strip, sink);
    }
}

void pie_scaler::average(const settings &how, std::span<const pie_planes> strip,
                         const row_sink &sink)
{
    const std::uint32_t share = how.y_factor;      // of an output row, for each row of the input
    std::uint32_t wanted = std::min(period, one);  // what the output row still lacks
    std::uint32_t spent = period - wanted;         // of the first row
    std::uint32_t next_period = period;
    for (auto &plane : sums_)
        plane.clear();
    for (const pie_planes &row : strip) {
        pie_planes wide = widen(how, row, widened_);
        std::uint32_t left = share - std::min(share, spent);
        while (left >= wanted) {
            if (wanted == one) {
                sink(wide);
            } else {
                add(wide, one - wanted, one);
                sink(sum(wide));
            }
            left -= wanted;
            wanted = one;
            // The next strip begins with this row when some of it is left, else behind it.
            next_period = left != 0 ? one + share - left : one;
        }
        if (left != 0)
            add(wide, one - wanted, one - wanted + left);
        wanted -= left;
        spent = 0;
    }
    period = next_period;
}

void pie_scaler::interpolate(const settings &how, std::span<const pie_planes> strip,
                             const row_sink &sink)
{
    if (strip.empty())
        return;
    constexpr int half = 16;  // rounds to the nearest: pie_mix() counts in 32nds
    row_buffer *above = &previous_, *below = &widened_;
    pie_planes upper = widen(how, strip[0], *above);
    for (const pie_planes &row : strip.subspan(1)) {
        pie_planes lower = widen(how, row, *below);
        while (phase <= one) {
            if (phase == 0) {
                sink(upper);
            } else {
                auto share = static_cast<int>(phase >> 11);  // of the lower row, in 32nds
                pie_planes mixed = output_.view(upper, upper[0].size());
                for (std::size_t i = 0; i < mixed.size(); ++i)
                    pie_mix(upper[i], lower[i], share, half, mixed[i]);
                sink(mixed);
            }
            phase += how.y_factor;
            if (how.y_factor == one)
                break;  // the output on `lower` is left to the next pair
        }
        phase -= one;
        upper = lower;
        std::swap(above, below);
    }
}

pie_planes pie_scaler::widen(const settings &how, const pie_planes &row, row_buffer &into)
{
    if (how.x_factor == one && row[0].size() == how.width)
        return row;
    pie_planes result = into.view(row, how.width);
    for (std::size_t i = 0; i < row.size() && !row[i].empty(); ++i) {
        std::size_t reached = how.interpolates ? (std::uint64_t{row[i].size()} << 16) / how.x_factor
                                               : std::uint64_t{row[i].size()} * how.x_factor >> 16;
        reached = std::min(reached, how.width);
        widen_plane(how, row[i], result[i].first(reached));
        std::ranges::fill(result[i].subspan(reached), how.fill[i]);
    }
    return result;
}

void pie_scaler::widen_plane(const settings &how, std::span<const pie_sample> from, pie_plane to)
{
    if (how.interpolates)
        interpolate_pixels(from, how, to);
    else if (how.x_factor == one)
        std::copy_n(from.begin(), to.size(), to.begin());
    else
        average_pixels(from, how.x_factor, running_total_, to);
}

void pie_scaler::add(const pie_planes &row, std::uint32_t from, std::uint32_t to)
{
    const std::int16_t weight = weight_between(from, to);
    for (std::size_t i = 0; i < row.size(); ++i) {
        if (from == 0)
            sums_[i].assign(row[i].size(), whole_weight / 2);
        const pie_sample *samples = row[i].data();
        std::int32_t *sums = sums_[i].data();
        for (std::size_t x = 0; x < row[i].size(); ++x)
            sums[x] += samples[x] * weight;
    }
}

pie_planes pie_scaler::sum(const pie_planes &like)
{
    pie_planes result = output_.view(like, like[0].size());
    for (std::size_t i = 0; i < result.size(); ++i) {
        for (std::size_t x = 0; x < result[i].size(); ++x)
            result[i][x] = static_cast<pie_sample>(sums_[i][x] >> weight_shift);
    }
    return result;
}

}  // namespace machine
