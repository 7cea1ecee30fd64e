#include "oem/brivan/mfp_tesmar/hardware/print_tuning/th_halftone_tables.h"

#include <algorithm>

namespace {

// Bits above the threshold: one that every entry has, and one that only a cell's first has. What
// the block does with them isn't known.
constexpr std::uint32_t cell_entry = 1u << 28;
constexpr std::uint32_t first_cell_entry = 1u << 16;

constexpr double darkest_pixel = th_levels - 1;

// A parabola through 135 and 138 for the pixel values 1 and 2, and 1076 for black.
constexpr double tone_of(double pixel)
{
    constexpr double lightest_tone = 135, step = 3, darkest_tone = 1076;
    constexpr double bend = (darkest_tone - lightest_tone - step * (darkest_pixel - 1)) /
                            ((darkest_pixel - 1) * (darkest_pixel - 2));
    return lightest_tone + step * (pixel - 1) + bend * (pixel - 1) * (pixel - 2);
}

// Dots lie at the corners and in the middle of a square of this period. The distance is squared.
constexpr double distance_to_dot(double x, double y, int period)
{
    auto from_nearest_multiple = [period](double place) {
        return place - period * static_cast<int>(place / period + 0.5);
    };
    auto to_corner = [&](double shift) {
        double across = from_nearest_multiple(x + shift);
        double down = from_nearest_multiple(y + shift);
        return across * across + down * down;
    };
    return std::min(to_corner(0), to_corner(period / 2.0));
}

// From 0 at the middle of a dot to 1 at the middle of the gap between four. The small offsets give
// the pixels of one dot different values, so that all dots of a cell grow in turn.
constexpr double lateness(int column, int row, int period)
{
    double x = column + 0.25, y = row + 0.125;
    double to_dot = distance_to_dot(x, y, period);
    return to_dot / (to_dot + distance_to_dot(x + period / 2.0, y, period));
}

// Of n pixels, the k-th starts to grow at the tone of the pixel value that asks for k/n of black.
constexpr th_cell make_cell(int rows, int columns, int period)
{
    int pixels = rows * columns;
    double lateness_of[th_cell_words] = {};
    for (int pixel = 0; pixel < pixels; ++pixel)
        lateness_of[pixel] = lateness(pixel % columns, pixel / columns, period);

    th_cell cell{};
    for (int pixel = 0; pixel < pixels; ++pixel) {
        int earlier_pixels = 0;  // equally late ones grow in the order of their numbers
        for (int other = 0; other < pixels; ++other) {
            if (lateness_of[other] < lateness_of[pixel] ||
                (lateness_of[other] == lateness_of[pixel] && other < pixel))
                ++earlier_pixels;
        }
        double threshold = tone_of(darkest_pixel * earlier_pixels / pixels);
        cell.entries[pixel] = cell_entry | static_cast<std::uint32_t>(threshold + 0.5);
    }
    cell.entries[0] |= first_cell_entry;
    return cell;
}

// Ordered dithering: the bits of the place, in reverse, say when its pixel turns black.
constexpr std::uint32_t even_threshold(unsigned x, unsigned y)
{
    std::uint32_t order = 0;
    for (unsigned bit = 0; bit < 4; ++bit)
        order = order << 2 | ((x ^ y) >> bit & 1) << 1 | (y >> bit & 1);
    return order;
}

constexpr auto make_even_thresholds()
{
    constexpr unsigned words_per_row = 128 / 4;
    th_table<std::uint32_t, th_stochastic_words> table{};
    for (unsigned word = 0; word < th_stochastic_words; ++word) {
        for (unsigned byte = 0; byte < 4; ++byte)
            table.entries[word] |=
                even_threshold(word % words_per_row * 4 + byte, word / words_per_row) << 8 * byte;
    }
    return table;
}

constexpr th_in_lut make_in_lut()
{
    th_in_lut lut{};
    for (unsigned pixel = 1; pixel < th_levels; ++pixel)
        lut.entries[pixel] = static_cast<std::uint16_t>(tone_of(pixel) + 0.5);
    return lut;
}

// A level's parts, 24 at most, go to its eight counts in turn. An entry holds two counts of 2 bits,
// and the level's first entry has the last two.
constexpr auto make_two_bit_output()
{
    constexpr unsigned levels = 64, entries_per_level = th_alternate_entries / levels;
    th_table<std::uint8_t, th_alternate_entries> table{};
    for (unsigned level = 0; level < levels; ++level) {
        auto parts = static_cast<unsigned>(level / (levels - 1.0) * 24 + 0.5);
        unsigned counts[8] = {};
        for (unsigned i = 0; i < parts; ++i)
            ++counts[i % 8];
        for (unsigned i = 0; i < entries_per_level; ++i)
            table.entries[entries_per_level * level + i] =
                static_cast<std::uint8_t>(counts[6 - 2 * i] * 4 + counts[7 - 2 * i]);
    }
    return table;
}

}  // namespace

constexpr th_cell th_cell_8x8 = make_cell(8, 8, 8);
constexpr th_cell th_cell_8x16 = make_cell(8, 16, 8);
constexpr th_cell th_cell_3x6 = make_cell(3, 6, 6);
constexpr th_cell th_cell_4x8 = make_cell(4, 8, 8);
constexpr th_table<std::uint32_t, th_stochastic_words> th_even_thresholds = make_even_thresholds();
constexpr th_in_lut th_default_in_lut = make_in_lut();
constexpr th_in_lut th_no_tone{};
constexpr th_table<std::uint8_t, th_alternate_entries> th_two_bit_output = make_two_bit_output();
