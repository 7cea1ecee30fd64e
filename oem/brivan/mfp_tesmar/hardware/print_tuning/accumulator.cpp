// accumulator.cpp: how much toner the accumulator counts for each pixel value.
#include "common/base/debug/assert.h"
#include "common/devices/config/accumulator_config.h"

namespace {

constexpr unsigned tones = 256;

struct tone_lut {
    std::uint8_t tone[tones];
};

// The engine's dots don't spread, so toner is proportional to the pixel value.
constexpr tone_lut make_even()
{
    tone_lut lut{};
    for (unsigned i = 0; i < tones; ++i)
        lut.tone[i] = static_cast<std::uint8_t>(i);
    return lut;
}

constexpr tone_lut even = make_even();

// By channel and plane_color_t.
constexpr const tone_lut *output_luts[][NUM_ACCUMULATOR_OUTPUT_COLORS] = {
    {&even, &even, &even, &even},
    {&even, &even, &even, &even},
};

}  // namespace

const std::uint8_t *accumulator_config_get_lut(unsigned channel, unsigned slot)
{
    DBG_ASSERT_VALUE(channel <= 1, channel);
    DBG_ASSERT_VALUE(slot < NUM_ACCUMULATOR_OUTPUT_COLORS, slot);
    return output_luts[channel][slot]->tone;
}
