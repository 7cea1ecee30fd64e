#include "interpreter/graphics/device/pixel_placement.h"

#include "interpreter/graphics/device/state.h"

PPRounding PDIgetPixelOps(const PDIstate *state, PDIpixelPlacement rule)
{
    auto is_zero = [](double value) { return std::abs(value) < 5e-6; };
    const PDImatrix &m = state->CurrentDevice.baseMatrix;
    bool is_upright = is_zero(m.b) && is_zero(m.c), is_sideways = is_zero(m.a) && is_zero(m.d);
    if (is_upright == is_sideways)
        return {rule, {rule, false}, {rule, false}};

    // Only the y axis of a language that has claimed the state points down, as the device's does.
    float x_direction = is_upright ? m.a : m.c, y_direction = is_upright ? m.d : m.b;
    bool y_points_down = state->interpreter != PDI_UNCLAIMED;
    return {rule, {rule, x_direction < 0}, {rule, (y_direction < 0) == y_points_down}};
}
