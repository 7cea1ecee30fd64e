// color_converter.h: the colour pipeline's conversion from red, green and blue to four toners, by a
// table of 17 nodes an axis.
//
// A colour lies in a cube of eight nodes. With its fractions along the three axes sorted as
// a >= b >= c, tetrahedral interpolation walks from the cube's first corner along those axes:
//
//     result = (1 - a) * corner0 + (a - b) * corner1 + (b - c) * corner2 + c * corner3
//
// The model's own choices, where the chip's behaviour isn't known:
// - Nodes are 16 apart, except that the last is at 255. Red is the slowest axis.
// - An entry holds cyan, magenta, yellow and black, from the highest byte down.
// - All three interpolation modes work as the tetrahedral one. There is no cache table.
// - In white mode, a colour that reaches the limits for red, green and blue gets no toner.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "machine/soc/image/block_parts.h"

namespace machine {

class color_converter : public attached_registers {
public:
    using attached_registers::attached_registers;

    void write(std::uint32_t offset, std::uint32_t value) override;

    bool is_bypassed();
    // Three bytes of `rgb` give one word of `toners`.
    void convert(std::span<const std::byte> rgb, std::span<std::uint32_t> toners);

private:
    static constexpr unsigned banks = 8;
    static constexpr unsigned bank_words = 1024;

    std::uint32_t interpolate(unsigned red, unsigned green, unsigned blue) const;

    // Entry n is word n / 8 of bank n % 8. Each of its bytes is widened to 16 bits, so that one
    // multiplication weighs all four.
    std::array<std::uint64_t, banks * bank_words> table_{};
};

}  // namespace machine
