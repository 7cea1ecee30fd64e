// th_halftone_tables.h: the tables that the threshold halftone works with.
#pragma once

#include "common/devices/config/th_halftone_config.h"

template <typename T, unsigned size>
struct th_table {
    T entries[size];
};

using th_cell = th_table<std::uint32_t, th_cell_words>;
using th_in_lut = th_table<std::uint16_t, th_levels>;

// Unit cells of round dots at 45 degrees, named by their rows and columns: the thresholds of their
// pixels, row by row, below bits that only the block knows. The flat ones are laid like bricks.
// With th_default_in_lut, the area that the dots cover is proportional to the pixel value.
extern const th_cell th_cell_8x8, th_cell_8x16, th_cell_3x6, th_cell_4x8;

// Thresholds for 128 by 128 pixels, a byte each. Every square of 16 by 16 has each of the 256 once.
extern const th_table<std::uint32_t, th_stochastic_words> th_even_thresholds;

// The tone of each pixel value, rising faster towards black.
extern const th_in_lut th_default_in_lut;
extern const th_in_lut th_no_tone;  // all 0

// The halftones' own copies of th_default_in_lut, which the command "thcfg" changes.
extern th_in_lut th_in_luts[th_halftones];

// The alternate halftone: for each of 64 levels, eight counts from 0 to 3, two to a byte. Their sum
// grows with the level, from 0 to 24.
extern const th_table<std::uint8_t, th_alternate_bytes> th_two_bit_output;
