// card_angle.cpp: a Hough transform. Each point (x, y) of the card's upper edge votes for all lines
// that pass it, which are given by their angle t and their distance d from the corner:
//
//     d = x cos t + y sin t
//
// The line with most votes is the edge. The region is seen in blocks of 8 by 8 pixels, so lines of
// several angles fit an edge that is short, or that the region's border hides in part. Of these the
// straightest is taken.
#include "common/imaging/generators/card_angle.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common/base/memory/memory.h"
#include "common/imaging/generators/generator.h"
#include "common/pages/job/print_job_api.h"
#include "kits/board/cpu.h"

namespace {

constexpr std::uint32_t block = 8;   // pixels
constexpr std::uint32_t border = 5;  // blocks at each side of the region, in which no edge counts
constexpr std::uint32_t half_circle = 180, quarter = half_circle / 2;  // degrees

bool is_dark_block(const dots &region, std::uint32_t column, std::uint32_t row)
{
    constexpr std::uint32_t least_dark = 3;
    constexpr std::byte dark{160};
    std::uint32_t count = 0;
    for (std::uint32_t y = row * block; y < row * block + block; ++y) {
        const std::byte *pixels = region.data + y * region.row_bytes + column * block;
        count += static_cast<std::uint32_t>(
            std::count_if(pixels, pixels + block, [](std::byte value) { return value >= dark; }));
    }
    return count >= least_dark;
}

// The row of the first dark block below a white one, or 0.
std::uint32_t find_edge(const dots &region, std::uint32_t column)
{
    std::uint32_t end = region.rows / block - border;
    bool was_dark = is_dark_block(region, column, border - 1);
    for (std::uint32_t row = border; row < end; ++row) {
        bool is_dark = is_dark_block(region, column, row);
        if (is_dark && !was_dark)
            return row;
        was_dark = is_dark;
    }
    return 0;
}

}  // namespace

bool find_card_angle(const dots &region, std::uint32_t &angle)
{
    angle = 0;
    const std::uint32_t columns = region.width / block, rows = region.rows / block;
    if (columns <= 2 * border || rows <= 2 * border)
        return true;
    const std::uint32_t distances = columns + rows;
    // By distance, and for each of them by angle.
    mem_owner<std::uint16_t> votes{new (print_mlimiter()) std::uint16_t[distances * half_circle]{}};
    if (!votes)
        return false;

    double cosines[half_circle], sines[half_circle];
    for (std::uint32_t t = 0; t < half_circle; ++t) {
        cosines[t] = std::cos(t * std::numbers::pi / half_circle);
        sines[t] = std::sin(t * std::numbers::pi / half_circle);
    }
    std::uint16_t most = 0;
    for (std::uint32_t x = border; x < columns - border; ++x) {
        std::uint32_t y = find_edge(region, x);
        if (y != 0) {
            for (std::uint32_t t = 0; t < half_circle; ++t) {
                double distance = x * cosines[t] + y * sines[t];
                if (distance < 0)
                    continue;
                std::uint16_t &count =
                    votes.get()[static_cast<std::uint32_t>(distance) * half_circle + t];
                most = std::max(most, ++count);
            }
        }
        cpu_relax();
    }
    GEN_TRACE("max_num=%d\n", most);
    // The card's edges are at right angles, so only t modulo 90 degrees counts.
    std::uint32_t least_askew = quarter;
    for (std::uint32_t i = 0; i < distances * half_circle; ++i) {
        const std::uint32_t candidate = i % quarter;
        const std::uint32_t askew = std::min(candidate, quarter - candidate);
        if (votes.get()[i] == most && askew < least_askew) {
            least_askew = askew;
            angle = candidate;
        }
    }
    return true;
}
