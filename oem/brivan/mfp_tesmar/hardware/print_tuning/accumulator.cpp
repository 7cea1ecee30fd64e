// accumulator.cpp: how much toner the accumulator counts for each pixel value.
#include "common/devices/config/accumulator_config.h"

#include <array>

#include "common/base/debug/assert.h"

namespace {

// The engine's dots don't spread, so toner is proportional to the pixel value, for all colours and
// in both channels.
constexpr auto toner_amounts = [] {
    std::array<std::uint8_t, 256> amounts{};
    for (unsigned value = 0; value < amounts.size(); ++value)
        amounts[value] = static_cast<std::uint8_t>(value);
    return amounts;
}();

}  // namespace

const std::uint8_t *accumulator_config_get_lut(unsigned channel, unsigned slot)
{
    DBG_ASSERT_VALUE(channel <= 1, channel);
    DBG_ASSERT_VALUE(slot < NUM_ACCUMULATOR_OUTPUT_COLORS, slot);
    return toner_amounts.data();
}
