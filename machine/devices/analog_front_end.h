// analog_front_end.h: the amplifier and converter between the image sensor and the chip (HT82V42):
// a gain and an offset for each colour. The scan coprocessor writes its registers.
#pragma once

#include <array>
#include <cstdint>

namespace machine {

// The sensor's three colours of light, in the order in which a colour line uses them.
enum class lamp { red, green, blue };

class analog_front_end {
public:
    // The amplifier's factor: 186 / (278 - code in the colour's gain register).
    double gain(lamp colour) const;
    // What is added to a sample of 16 bits: (code in the colour's offset register - 128) x 80.
    double offset(lamp colour) const;
    // Whether the acquisition cycle runs, without which a colour line has no data.
    bool acquires_color() const { return acquires_; }
    // Whether the mode is that of grey scans. It may stay set during a colour scan, for which only
    // acquires_color() counts.
    bool is_grey() const { return registers_[reg_mode] == grey_mode; }

    // --- for the scan coprocessor

    enum chip_register : unsigned {
        reg_reset = 4,
        reg_mode = 6,
        reg_offsets = 0x20,  // of red; green and blue follow
        reg_gains = 0x28,    // the same
        register_count = 0x2C,
    };
    // Writes the register with that number.
    void write(unsigned number, std::uint8_t value);
    void set_acquisition(bool runs) { acquires_ = runs; }

private:
    static constexpr std::uint8_t grey_mode = 21;

    std::array<std::uint8_t, register_count> registers_ = {};
    bool acquires_ = false;
};

}  // namespace machine
