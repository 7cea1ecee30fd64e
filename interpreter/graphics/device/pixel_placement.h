// pixel_placement.h: which pixels a span of device coordinates covers.
//
// A span from a to b on one axis covers the pixels start(a) to end(b), both included.
//
//     AnyPixelTouched   floor(a) to floor(b)
//     CenterPixel       the pixels whose centres lie in [a, b)
//
// On an axis that the device's base matrix mirrors, ties go the other way, so that a shape covers
// the same pixels in every page orientation.
#pragma once

#include <cmath>
#include <concepts>
#include <cstdint>

#include "interpreter/graphics/device/geometry.h"

struct PDIstate;

enum PDIpixelPlacement : std::uint8_t { AnyPixelTouched, CenterPixel };

// The rounding of one axis. Integer arguments are 24.8 fixed-point coordinates.
class PPAxis {
public:
    constexpr PPAxis(PDIpixelPlacement rule, bool mirrored)
        : centered(rule == CenterPixel), tiesDown(centered != mirrored)
    {
    }

    template <std::floating_point T>
    std::int32_t start(T v) const
    {
        if (centered)
            return PDItoInt(tiesDown ? std::ceil(v - T(0.5)) : std::floor(v + T(0.5)));
        return tiesDown ? PDItoInt(std::ceil(v)) - 1 : PDItoInt(std::floor(v));
    }

    constexpr std::int32_t start(std::int32_t v) const { return (std::int64_t{v} + bias()) >> 8; }

    // What start() adds to a fixed-point coordinate before it drops the fraction.
    constexpr std::int32_t bias() const
    {
        std::int32_t half_pixel = centered ? 128 : 0;
        return tiesDown ? half_pixel - 1 : half_pixel;
    }

    constexpr std::int32_t end(auto v) const { return centered ? start(v) - 1 : start(v); }

private:
    bool centered;
    bool tiesDown;  // a coordinate on a boundary belongs to the pixel before it
};

struct PPRounding {
    PDIpixelPlacement rule;
    PPAxis x, y;
};

// The rounding of the rule for the orientation of the state's device.
PPRounding PDIgetPixelOps(const PDIstate *state, PDIpixelPlacement rule);
