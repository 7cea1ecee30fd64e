// test_pixels.cpp: joins test pixels into lines. sensor_line.h says how their words are made up.
#include "machine/soc/image/block_parts.h"
#include "machine/soc/scan/sensor_line.h"

namespace machine {
namespace {

constexpr unsigned first_of_line_bit = 16;
constexpr unsigned last_of_line_bit = 17;
constexpr unsigned color_bit = 18;
constexpr unsigned color_bits = 2;  // the field's third bit is never set

}  // namespace

void test_pixel_joiner::put(std::uint32_t word)
{
    unsigned color = bit_field(word, color_bit, color_bits);
    std::vector<std::uint16_t> &line = lines_[color];
    if (bit_field(word, first_of_line_bit))
        line.clear();
    line.push_back(static_cast<std::uint16_t>(word));
    if (bit_field(word, last_of_line_bit))
        output_({static_cast<line_color>(color), line});
}

}  // namespace machine
