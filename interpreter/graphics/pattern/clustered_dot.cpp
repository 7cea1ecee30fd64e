#include "interpreter/graphics/pattern/clustered_dot.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <span>

#include "interpreter/render/surface/pixel_layout.h"

namespace {

constexpr int largest_dot = 2 * 8 * 8;  // pixels, on the coarsest lattice
constexpr int second_level_from = 24, third_level_from = 64;

constexpr std::uint8_t level_at(int excess)
{
    return excess < 1 ? 0 : excess < second_level_from ? 1 : excess < third_level_from ? 2 : 3;
}

// Ranks the pixels of a square cell whose side is a power of two times 2 n.
class dot_order {
public:
    dot_order(int size, int n) : n(n), periods(size / (2 * n))
    {
        // The centre lies between four pixels, and a little off so that no two of them tie.
        auto spot = [n](int position) {
            double x = position % (2 * n) - 0.4, y = position / (2 * n) - 0.45;
            return std::cos(std::numbers::pi * (x + y) / n) +
                   std::cos(std::numbers::pi * (x - y) / n);
        };
        std::array<std::uint8_t, largest_dot> sorted;
        std::span positions = std::span(sorted).first(2 * n * n);
        std::iota(positions.begin(), positions.end(), 0);
        std::ranges::stable_sort(positions, std::greater{}, spot);
        for (std::size_t rank = 0; rank < positions.size(); ++rank)
            rank_in_dot[positions[rank]] = rank;
    }

    int rank(int x, int y) const
    {
        // A period of 2 n by 2 n holds two dots: its lower half is the upper one, moved by n.
        int half = y / n % 2;
        int position = y % n * 2 * n + (x + half * n) % (2 * n);
        int dot = dispersed(x / (2 * n), y / (2 * n)) * 2 + half;
        return rank_in_dot[position] * 2 * periods * periods + dot;
    }

private:
    int dispersed(int x, int y) const
    {
        int index = 0;
        for (int bit = 1; bit < periods; bit *= 2)
            index = index * 4 + ((x ^ y) & bit ? 2 : 0) + (y & bit ? 1 : 0);
        return index;
    }

    int n, periods;
    std::uint8_t rank_in_dot[largest_dot];
};

// How many of the cell's pixels have begun to take ink at each gray. On a 2-bit page a pixel takes
// its three levels one after the other, so pixels begin earlier by the mean delay of the levels.
std::array<int, 256> pixels_begun(int pixels, int depth)
{
    int lead = depth == 1 ? 0 : (second_level_from + third_level_from) / 3;
    std::array<int, 256> begun{};
    // At the light end pixels have only their first level, a third of the ink.
    for (int gray = 1; gray < 256; ++gray)
        begun[gray] = (std::min({3 * gray, gray + lead, 255}) * pixels + 127) / 255;
    return begun;
}

template <int size, int n>
PDIcell cell(int depth)
{
    static std::uint8_t cells[2][size * size];  // zeros until they are computed
    std::uint8_t *thresholds = cells[depth > 1];
    if (thresholds[0] == 0) {
        dot_order order{size, n};
        std::array begun = pixels_begun(size * size, depth);
        for (int i = 0; i < size * size; ++i) {
            auto first_gray = std::ranges::upper_bound(begun, order.rank(i % size, i / size));
            thresholds[i] = 256 - (first_gray - begun.begin());
        }
    }
    return {size, thresholds};
}

// x and y are pixels at 600 dpi.
bool cross_hatch_covers(int pattern, int x, int y)
{
    constexpr int period = 32, band = 4, diagonal = 6;
    bool horizontal = y % period < band;
    bool vertical = x % period < band;
    bool rising = (x + y) % period < diagonal;
    bool falling = (x + 2 * period - y) % period < diagonal;
    // Patterns -1 to -6.
    const bool covers[] = {horizontal,       vertical, rising, falling, horizontal || vertical,
                           rising || falling};
    return covers[-pattern - 1];
}

}  // namespace

const std::array<std::uint8_t, 256> PDI1levelTable = [] {
    std::array<std::uint8_t, 256> table{};
    for (int excess = 0; excess < 256; ++excess)
        table[excess] = level_at(excess);
    return table;
}();

PDIcell PDI1builtinScreen(PDIbuiltinScreen screen, int depth)
{
    switch (screen) {
    case SCREEN_FINE:
        return cell<96, 3>(depth);
    case SCREEN_COARSE:
        return cell<32, 8>(depth);
    case SCREEN_CLUSTER:
        return cell<128, 4>(depth);
    default:
        return cell<16, 4>(depth);
    }
}

PDIbuiltinPattern PDI1builtinPattern(int pattern, PDIipoint resolution)
{
    // How many of the 8 x 8 blocks of its cell each shade inks. A block is 1/300 inch wide.
    constexpr int blocks_inked[] = {0, 1, 2, 8, 16, 28, 42, 54};
    const dot_order blocks{8, 4};

    bool at_300_dpi = resolution == PDIipoint{300, 300};
    bool has_rows_at_300_dpi = at_300_dpi || resolution.x == 2 * resolution.y;
    if (at_300_dpi && pattern == 5)  // two shades look alike there
        pattern = 4;

    PDIbuiltinPattern rows{};
    for (int row = 0; row < 32; ++row)
        for (int column = 0; column < 32; ++column) {
            int x = at_300_dpi ? 2 * column : column, y = has_rows_at_300_dpi ? 2 * row : row;
            bool inked = pattern < 0 ? cross_hatch_covers(pattern, x, y)
                                     : blocks.rank(x / 2 % 8, y / 2 % 8) < blocks_inked[pattern];
            if (inked)
                DLsetBit(&rows[row], column);
        }
    return rows;
}
