// developer.h: how the developer's voltage changes a line's toner. At the normal voltage a line
// stays as it is. Below it, dots at the edge of white turn lighter; above it, they grow.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace machine {

class developer {
public:
    // Returns the toner of the next line, whose packed dots have 1 or 2 bits. `duty` is the first
    // semicycle's share of the supply's PWM cycle; 0 stands for the normal one. The result is valid
    // as long as `dots`, and until the next call.
    std::span<const std::uint8_t> develop(std::span<const std::uint8_t> dots, unsigned bits_per_dot,
                                          double duty);

private:
    unsigned line_ = 0;
    std::vector<std::uint8_t> changed_;
};

}  // namespace machine
