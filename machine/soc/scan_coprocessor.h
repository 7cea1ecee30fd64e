// scan_coprocessor.h: a small processor with 1024 words of memory, between the chip and the analog
// front end. It carries out commands that the firmware puts into its first words.
//
//     0x100  control      bit 0: run, bit 31: reset, which reads 1 until that is done
//     0x104  instruction  the number of the word where it begins, in bits 0 to 9
//     0x1000 memory       words of 16 bits, one every 4 bytes: 0 command, 1 register number,
//                         2 value, then the program
//
// It knows three instructions: 0x1200 does nothing, 0x2000 waits for a command and carries it out,
// and 0x3000 + n goes on at word n.
#pragma once

#include <array>
#include <cstdint>

#include "machine/core/bus.h"
#include "machine/core/clock.h"

namespace machine {

class analog_front_end;

class scan_coprocessor : public device {
public:
    static constexpr std::uint32_t window_size = 0x2000;

    explicit scan_coprocessor(analog_front_end &front_end) : front_end_{front_end} {}

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    bool waits_for_command() const;
    void take_command();
    void carry_out();

    analog_front_end &front_end_;
    std::array<std::uint32_t, 0x110 / 4> registers_ = {};
    std::array<std::uint16_t, 1024> memory_ = {};
    event carried_out_{[this] { carry_out(); }};
    event reset_done_{[] {}};
};

}  // namespace machine
