// accumulator_config.h: the tone of each colour as it leaves the image pipeline.
#pragma once

#include <cstdint>

constexpr unsigned NUM_ACCUMULATOR_OUTPUT_COLORS = 4;

// The low (channel 0) or high bytes (channel 1) of a colour's 256 tones.
const std::uint8_t *accumulator_get_lut(unsigned channel, unsigned slot);
