// ued_tables.cpp: the error diffusion's fixed settings, and the defaults of the tunable ones.
#include "oem/brivan/mfp_tesmar/hardware/print_tuning/ued_tables.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace {

constexpr std::uint32_t black = 255;

// Multiples of the stride, which spread evenly over the range.
constexpr ued_blut_t make_noise(unsigned stride)
{
    constexpr unsigned values = 769;
    ued_blut_t noise{};
    for (unsigned i = 0; i < std::size(noise.entries); ++i)
        noise.entries[i] = static_cast<std::uint16_t>(i * stride % values);
    return noise;
}
constexpr ued_blut_t noises[] = {make_noise(475), make_noise(319), make_noise(563)};

// A quarter for each of the four, at every tone.
constexpr auto even_weights = [] {
    std::array<std::uint8_t, black + 1> column;
    column.fill(64);
    return column;
}();
constexpr ued_wlut_t weights_by_tone{
    {even_weights.data(), even_weights.data(), even_weights.data(), even_weights.data()}};

// Values for a field and those that follow it.
struct field_run {
    unsigned first;
    std::initializer_list<std::uint32_t> values;
};

constexpr ued_cfg_t changed(ued_cfg_t cfg, unsigned noise,
                            std::initializer_list<field_run> runs = {})
{
    cfg.luts = {&noises[noise], &weights_by_tone};
    for (const field_run &run : runs)
        std::ranges::copy(run.values, cfg.fields + run.first);
    return cfg;
}

// Where the last levels begin.
constexpr unsigned last_two = ued_levels - 2, last_three = ued_levels - 3;

// Without levels. The settings below fill in the last ones, from the highest threshold down; the
// others keep the size 0 and make no dots.
constexpr ued_cfg_t make_common()
{
    ued_cfg_t cfg{};
    std::fill_n(cfg.fields + ued_threshold, ued_levels, black);
    std::fill_n(cfg.fields + ued_diffusion, ued_levels, 1);
    // The numbered fields are parts of registers that only the block knows.
    return changed(cfg, 0,
                   {{21, {1}},
                    {33, {1}},
                    {39, {1}},
                    {63, {1}},
                    {66, {2, 0x40, 0x20, 0x0C}},
                    {ued_narrow_wlut, {1, 1, 1}}});
}

// Dots of one size, for tones from 128 on.
constexpr ued_cfg_t one_bit = changed(make_common(), 1,
                                      {{ued_weights, {64, 32, 64, 32, 8, 8, 16, 16}},
                                       {99, {2}},
                                       {ued_threshold + last_two, {128, 0}},
                                       {ued_density + last_two, {black}},
                                       {ued_size + last_two, {1}}});

constexpr ued_cfg_t one_bit_with_noise = changed(
    one_bit, 0,
    {{ued_noise_enable, {1, 0, 1, 0x80, 0x80, 0x40}}, {273, {0x40}}, {279, {0x20, 5, 0x80}}});

}  // namespace

constexpr ued_cfg_t ued_settings_1 = one_bit_with_noise;
constexpr ued_cfg_t ued_settings_2 = changed(one_bit_with_noise, 1, {{79, {1}}});
constexpr ued_cfg_t ued_settings_4 = one_bit_with_noise;
constexpr ued_cfg_t ued_settings_5 = changed(one_bit_with_noise, 2);
constexpr ued_cfg_t ued_settings_6 = changed(one_bit_with_noise, 1);
constexpr ued_cfg_t ued_settings_7 = one_bit;

// The three sizes of a dot cover a third each, and each threshold lies halfway between two.
constexpr ued_cfg_t ued_two_bit_defaults = changed(make_common(), 1,
                                                   {{ued_output_bpp_code, {1}},
                                                    {ued_dweights, {112, 48, 80, 16}},
                                                    {ued_weights, {128, 32, 64, 16, 0, 0, 16, 0}},
                                                    {99, {3}},
                                                    {ued_threshold + last_three, {213, 128, 43}},
                                                    {ued_density + last_three, {black, 170, 85}},
                                                    {ued_size + last_three, {3, 2, 1}}});
