// stepper_ramp.cpp: the periods of a ramp. At constant acceleration the square of the speed, and so
// of 1 / period, grows by the same amount with each step.
#include <algorithm>
#include <cmath>

#include "common/scan/motors/stepper_motor.h"

namespace {

double squared_speed(std::uint32_t period)
{
    // The cast comes first because a product of two 32-bit integers would wrap for periods above
    // 65535.
    return 1.0 / (static_cast<double>(period) * period);
}

// Goes linearly between the squared speeds, not between the periods. Halfway from period 200 to
// period 100, the squares 0.000025 and 0.0001 have the mean 0.0000625, which gives 126.
std::uint32_t period_between(const stmotor_ramp_point_t &before, const stmotor_ramp_point_t &after,
                             std::uint32_t block)
{
    double way = static_cast<double>(block - before.block) / (after.block - before.block);
    double from = squared_speed(before.period), to = squared_speed(after.period);
    return static_cast<std::uint32_t>(std::lround(1 / std::sqrt(from + way * (to - from))));
}

}  // namespace

std::vector<std::uint32_t> stmotor_make_ramp(const stmotor_speed_t &speed, bool up)
{
    std::uint16_t length = up ? speed.ramp_up : speed.ramp_down;
    if (length == 0)
        return {};
    auto last = static_cast<std::uint16_t>(length - 1);
    // With a length of 1 both ends are at block 0 and the search below takes the first: the start
    // period going up, the target period going down.
    const stmotor_ramp_point_t ends[] = {{0, up ? speed.pwm_p_start : speed.pwm_p_target},
                                         {last, up ? speed.pwm_p_target : speed.pwm_p_start}};
    std::span<const stmotor_ramp_point_t> points = up ? speed.up_points : speed.down_points;
    if (points.empty())
        points = ends;
    std::vector<std::uint32_t> periods;
    for (std::uint32_t block = 0; block < length; ++block) {
        // The points must rise by block, begin at block 0 and reach length - 1, or after[-1] or
        // *after lies outside them.
        auto after = std::ranges::lower_bound(points, block, {}, &stmotor_ramp_point_t::block);
        periods.push_back(after->block == block ? after->period
                                                : period_between(after[-1], *after, block));
    }
    return periods;
}
