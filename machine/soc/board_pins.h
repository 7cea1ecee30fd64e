// board_pins.h: the outer ends of all general-purpose pins.
#pragma once

#include <array>

#include "machine/soc/gpio_bank.h"

namespace machine {

// One of the chip's general-purpose pins.
struct pin {
    unsigned bank;    // 0 to 4
    unsigned number;  // 0 to 31
};

class board_pins {
public:
    explicit board_pins(std::array<gpio_bank, 5> &banks) : banks_{banks} {}
    // Drives a pin from outside, as a sensor or a switch does.
    void set(pin which, bool high) { banks_[which.bank].drive(which.number, high); }
    // The level that it has now, whoever drives it.
    bool get(pin which) const { return banks_[which.bank].level(which.number); }
    // Whether the printer drives the pin.
    bool is_output(pin which) const { return banks_[which.bank].is_output(which.number); }

    gpio_bank &bank(unsigned number) { return banks_[number]; }

private:
    std::array<gpio_bank, 5> &banks_;
};

}  // namespace machine
