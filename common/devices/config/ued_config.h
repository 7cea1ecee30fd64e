// ued_config.h: settings of the error-diffusion halftone. The block's driver reads them when it
// sets up a page.
#pragma once

#include <cstdint>

// Where the fields with a meaning of their own begin. The others are parts of registers.
enum ued_field : unsigned {
    ued_dweights = 82,
    ued_weights = 90,
    ued_threshold = 100,
    ued_density = 130,
    ued_size = 160,
    ued_diffusion = 190,
    ued_noise_enable = 262,
    ued_noise_value = 263,
};

constexpr unsigned ued_levels = 30;  // thresholds, densities, sizes and diffusions
constexpr unsigned ued_neighbours = 8;

struct ued_cfg_t {
    std::uint32_t fields[282];
};

// For pages in black.
extern ued_cfg_t ued_mono_cfg;

// Registers the command "uedcfg" at the first call, and has it tune the settings for black.
void ued_cfg_init();
