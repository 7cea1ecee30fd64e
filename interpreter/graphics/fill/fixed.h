// fixed.h: device coordinates in 24.8 fixed point, as the scan converter takes them.
#pragma once

#include <cstdint>
#include <limits>

using FIX = std::int32_t;

constexpr int FIX_SHIFT = 8;
constexpr FIX FIX_ONE = 1 << FIX_SHIFT;
constexpr FIX FIX_MAX = std::numeric_limits<FIX>::max();
constexpr FIX FIX_MIN = std::numeric_limits<FIX>::min();

// Truncates toward zero and saturates. NaN gives 0.
constexpr FIX ftofix(float value)
{
    constexpr float limit = -(FIX_MIN / FIX_ONE);
    if (value > -limit && value < limit)
        return static_cast<FIX>(value * FIX_ONE);
    return value > 0 ? FIX_MAX : value < 0 ? FIX_MIN : 0;
}

constexpr float fixtof(FIX value)
{
    return static_cast<float>(value) / FIX_ONE;
}
