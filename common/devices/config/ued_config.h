// ued_config.h: settings of the error-diffusion halftone. The block's driver reads them when it
// sets up a page.
#pragma once

#include <cstdint>

constexpr unsigned ued_levels = 30;
constexpr unsigned ued_neighbours = 8;

// Places in ued_cfg_t::fields. The fields without a name are parts of registers, whose meaning
// isn't known.
enum ued_field : unsigned {
    ued_is_bypassed = 14,
    ued_output_bpp_code = 26,  // 0, 1 or 2 for 1, 2 or 4 bits
    ued_narrow_wlut = 76,      // 1: a word of the hardware's weight table has one tone, 0: two

    // ued_neighbours fields each. The weights share a pixel's error among its neighbours;
    // what the dweights do isn't known.
    ued_dweights = 82,
    ued_weights = 90,

    // ued_levels fields each. From its threshold on, a tone becomes a dot of that size, which
    // stands for that density. What the diffusion does isn't known; it is 1 unless tuned.
    ued_threshold = 100,
    ued_density = 130,
    ued_size = 160,
    ued_diffusion = 190,

    ued_noise_enable = 262,
    ued_noise_value = 263,
};

// Noise that is added to the thresholds, from 0 to 768.
struct ued_blut_t {
    std::uint16_t entries[4096];
};

// Four weights for each tone.
struct ued_wlut_t {
    const std::uint8_t *columns[4];
};

struct ued_lut_set_t {
    const ued_blut_t *blut;
    const ued_wlut_t *wlut;
};

struct ued_cfg_t {
    std::uint32_t fields[282];
    ued_lut_set_t luts;
};

// Dots of 2 bits, for pages in black; and for cyan (0), magenta, yellow and black (3).
extern ued_cfg_t ued_mono_cfg;
const ued_cfg_t &ued_cfg_of_plane(unsigned plane);

// Dots of 1 bit, with various noise, for the other pipes of ../pipr/pipr_configs.cpp. They can't be
// tuned. The third settings are ued_mono_cfg.
extern const ued_cfg_t ued_settings_1, ued_settings_2, ued_settings_4, ued_settings_5,
    ued_settings_6, ued_settings_7;

// Registers the command "uedcfg" at the first call, and has it tune the settings for black.
void ued_cfg_init();
