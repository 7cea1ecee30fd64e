#include "oem/brivan/mfp_tesmar/hardware/print_tuning/th_halftone_tables.h"

namespace {

constexpr unsigned darkest_tone = 1076;

constexpr std::uint32_t cell_entry = 1u << 28;
constexpr std::uint32_t first_cell_entry = 1u << 16;

struct cell_size {
    int rows, columns;
};

// Twice the distance from the middle, squared.
constexpr int distance(cell_size size, int pixel)
{
    int x = 2 * (pixel % size.columns) + 1 - size.columns;
    int y = 2 * (pixel / size.columns) + 1 - size.rows;
    return x * x + y * y;
}

// The pixels turn black one after another, from the middle outwards and at equal steps of the tone.
constexpr th_cell make_cell(cell_size size)
{
    th_cell cell{};
    int pixels = size.rows * size.columns;
    for (int pixel = 0; pixel < pixels; ++pixel) {
        unsigned before = 0;
        for (int other = 0; other < pixels; ++other) {
            int nearer = distance(size, pixel) - distance(size, other);
            before += nearer > 0 || (nearer == 0 && other < pixel);
        }
        cell.entries[pixel] =
            cell_entry | (2 * before + 1) * darkest_tone / (2 * static_cast<unsigned>(pixels));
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
    constexpr unsigned last = th_levels - 1;
    constexpr unsigned lightest_tone = 135;
    constexpr unsigned step = 3;
    constexpr unsigned bend = darkest_tone - lightest_tone - step * (last - 1);
    th_in_lut lut{};
    for (unsigned i = 1; i <= last; ++i) {
        unsigned curve = bend * (i - 1) * (i - 2) / ((last - 1) * (last - 2));
        lut.entries[i] = static_cast<std::uint16_t>(lightest_tone + step * (i - 1) + curve);
    }
    return lut;
}

// A pixel's 24 parts are filled in turn, three to each of eight counters.
constexpr auto make_two_bit_output()
{
    th_table<std::uint8_t, th_levels> table{};
    for (unsigned level = 0; level < 64; ++level) {
        auto parts = static_cast<unsigned>(level / 63.0 * 24 + 0.5);
        unsigned counters[8] = {};
        for (unsigned i = 0; i < parts; ++i)
            ++counters[i % 8];
        for (unsigned byte = 0; byte < 4; ++byte)
            table.entries[4 * level + byte] =
                static_cast<std::uint8_t>(counters[6 - 2 * byte] * 4 + counters[7 - 2 * byte]);
    }
    return table;
}

}  // namespace

constexpr th_cell th_cell_8x8 = make_cell({8, 8});
constexpr th_cell th_cell_3x6 = make_cell({3, 6});
constexpr th_cell th_cell_4x8 = make_cell({4, 8});
constexpr th_table<std::uint32_t, th_stochastic_words> th_even_thresholds = make_even_thresholds();
constexpr th_in_lut th_default_in_lut = make_in_lut();
constexpr th_in_lut th_no_tone{};
constexpr th_table<std::uint8_t, th_levels> th_two_bit_output = make_two_bit_output();
