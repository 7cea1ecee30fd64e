#include "machine/soc/image/block_parts.h"
#include "machine/soc/scan/sensor_line.h"

namespace machine {

void test_pixel_joiner::put(std::uint32_t word)
{
    unsigned color = bit_field(word, 18, 2);
    std::vector<std::uint16_t> &line = lines_[color];
    if (bit_field(word, 16))
        line.clear();
    line.push_back(static_cast<std::uint16_t>(word));
    if (bit_field(word, 17))
        output_({static_cast<line_color>(color), line});
}

}  // namespace machine
