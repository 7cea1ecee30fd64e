// gpio_bank.h: a bank of up to 32 pins, with what lies at their outer ends.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "machine/core/bus.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class gpio_bank : public device {
public:
    explicit gpio_bank(interrupt_line interrupt) : interrupt_{interrupt} {}

    // --- the outer ends

    // Drives a pin from outside. The firmware sees it while the pin is an input.
    void drive(unsigned pin, bool high);
    // The level that the pin has now, whoever drives it.
    bool level(unsigned pin) const { return levels() >> pin & 1; }
    // Whether the printer drives the pin, and doesn't leave it to the outside.
    bool is_output(unsigned pin) const { return direction_ >> pin & 1; }
    // Has `observer` called, too, whenever the firmware has changed a pin's level.
    void on_write(std::function<void()> observer) { observers_.push_back(std::move(observer)); }

    // --- the printer's end

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    std::uint32_t levels() const { return (output_ & direction_) | (outside_ & ~direction_); }
    std::uint32_t triggered(std::uint32_t before) const;
    void settle(std::uint32_t before);

    interrupt_line interrupt_;
    std::vector<std::function<void()>> observers_;
    std::uint32_t outside_ = 0;
    std::uint32_t output_ = 0;
    std::uint32_t direction_ = 0;            // 1: the printer drives the pin
    std::uint32_t enabled_ = 0;              // interrupts
    std::uint32_t pending_ = 0;              // interrupts, enabled or not
    std::uint32_t configurations_[32] = {};  // by pin: what asks for its interrupt
};

}  // namespace machine
