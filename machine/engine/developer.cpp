#include "machine/engine/developer.h"

#include <cmath>
#include <cstdlib>

namespace machine {
namespace {

constexpr double normal_duty = 0.64;     // as the firmware sets it up
constexpr double duty_of_step = 0.0264;  // for one step of the firmware's print density
// Each step up or down changes one line more of every five.
constexpr unsigned cycle_lines = 5;

}  // namespace

std::span<const std::uint8_t> developer::develop(std::span<const std::uint8_t> dots,
                                                 unsigned bits_per_dot, double duty)
{
    long steps = duty == 0 ? 0 : std::lround((duty - normal_duty) / duty_of_step);
    line_ = (line_ + 1) % cycle_lines;
    if (line_ >= static_cast<unsigned>(std::labs(steps)))
        return dots;

    changed_.resize(dots.size());
    for (std::size_t i = 0; i < dots.size(); ++i) {
        // The byte in the middle of its neighbours.
        unsigned wide = (i > 0 ? dots[i - 1] : 0u) << 16 | dots[i] << 8 |
                        (i + 1 < dots.size() ? dots[i + 1] : 0u);
        unsigned before = wide >> bits_per_dot, after = wide << bits_per_dot;
        unsigned developed = steps > 0 ? wide | before | after : wide & before & after;
        changed_[i] = static_cast<std::uint8_t>(developed >> 8);
    }
    return changed_;
}

}  // namespace machine
