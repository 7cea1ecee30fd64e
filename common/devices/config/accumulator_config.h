// accumulator_config.h: how much toner the accumulator counts for each pixel value.
#pragma once

#include <cstdint>

constexpr unsigned NUM_ACCUMULATOR_OUTPUT_COLORS = 4;

// A colour's 256 amounts, by pixel value. `channel` is 0 or 1, one of the accumulator's two
// counters: a plane's toner is what 1 counts. `slot` is a plane_color_t
// (common/pages/job/print_records.h).
const std::uint8_t *accumulator_config_get_lut(unsigned channel, unsigned slot);
