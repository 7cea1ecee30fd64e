// pll.h: the clock synthesiser of the laser's outputs. It locks some time after it was switched on.
#pragma once

#include <cstdint>

#include "machine/core/bus.h"
#include "machine/core/clock.h"

namespace machine {

class pll : public device {
public:
    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    std::uint32_t controls_[4] = {};
    nanoseconds started_{0};  // when it was last switched on
};

}  // namespace machine
