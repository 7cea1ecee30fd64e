// adc.h: the analog-to-digital converter: 8 inputs, 12 bits. A conversion takes no time.
//
//     0x00  channel  writing it converts that input
//     0x04  result
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "machine/core/bus.h"

namespace machine {

class adc : public device {
public:
    static constexpr double reference_volts = 3.3;

    // An input that isn't connected reads 0.
    void connect(unsigned input, std::function<double()> volts)
    {
        inputs_[input] = std::move(volts);
    }

    std::uint32_t read(std::uint32_t offset) override { return offset == result ? result_ : 0; }
    void write(std::uint32_t offset, std::uint32_t value) override
    {
        if (offset != channel)
            return;
        const auto &volts = inputs_[value % inputs_.size()];
        double share = volts ? std::clamp(volts() / reference_volts, 0.0, 1.0) : 0;
        result_ = static_cast<std::uint32_t>(std::lround(share * full_scale));
    }

private:
    enum adc_register : std::uint32_t { channel = 0x00, result = 0x04 };
    static constexpr unsigned full_scale = 4095;

    std::array<std::function<double()>, 8> inputs_;
    std::uint32_t result_ = 0;
};

}  // namespace machine
