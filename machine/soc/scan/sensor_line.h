// sensor_line.h: a line of pixels on its way from the image sensor through the scan blocks.
//
//     image sensor -> scan interface -> chip interleave -> input correction -> memory
//                         test input -----^
//
// A row of a colour scan is three lines: red, green and blue, one after the other.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace machine {

// The values are those of test pixel words.
enum class line_color : std::uint8_t { red, green, blue, mono };

// The place of a line in its row. A grey row has only one.
constexpr unsigned plane_of(line_color color)
{
    return color == line_color::mono ? 0 : static_cast<unsigned>(color);
}

struct sensor_line {
    line_color color;
    std::span<const std::uint16_t> pixels;  // from left to right; valid during the call
};

using line_output = std::function<void(const sensor_line &)>;

// Joins test pixels into lines. A word holds one pixel:
//
//     bits 0-15  value                      bit 16  first of its line
//     bits 18-20 colour, a line_color       bit 17  last of its line
//
// The lines of several colours may come pixel by pixel in turn.
class test_pixel_joiner {
public:
    explicit test_pixel_joiner(line_output output) : output_{std::move(output)} {}
    void put(std::uint32_t word);

private:
    line_output output_;
    std::array<std::vector<std::uint16_t>, 4> lines_;  // by colour
};

}  // namespace machine
