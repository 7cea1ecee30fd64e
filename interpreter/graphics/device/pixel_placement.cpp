#include "interpreter/graphics/device/pixel_placement.h"

#include "interpreter/graphics/device/state.h"

namespace {

struct orientation {
    int a, b, c, d;  // the signs of the base matrix
    bool mirrors_x, mirrors_y;
};

// Languages whose y axis points down, as the device's does.
constexpr orientation y_down[] = {
    {0, 1, -1, 0, false, true}, {-1, 0, 0, 1, false, true},  //
    {0, -1, 1, 0, true, false}, {1, 0, 0, -1, true, false},  //
    {0, -1, -1, 0, true, true}, {-1, 0, 0, -1, true, true},
};

// A state that no language has claimed.
constexpr orientation y_up[] = {
    {0, 1, 1, 0, true, false},   {1, 0, 0, 1, true, false},  //
    {0, 1, -1, 0, true, true},   {-1, 0, 0, 1, true, true},  //
    {0, -1, -1, 0, false, true}, {-1, 0, 0, -1, false, true},
};

int sign(double value)
{
    return std::abs(value) < 5e-6 ? 0 : value > 0 ? 1 : -1;
}

}  // namespace

PPRounding PDIgetPixelOps(const PDIstate *state, PDIpixelPlacement rule)
{
    const PDImatrix &m = state->CurrentDevice.baseMatrix;
    for (const orientation &o : state->interpreter == PDI_UNCLAIMED ? y_up : y_down)
        if (o.a == sign(m.a) && o.b == sign(m.b) && o.c == sign(m.c) && o.d == sign(m.d))
            return {rule, {rule, o.mirrors_x}, {rule, o.mirrors_y}};
    return {rule, {rule, false}, {rule, false}};
}
