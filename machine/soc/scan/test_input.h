// test_input.h: feeds the scan blocks with test pixels from memory, in place of the sensor's lines.
//
// The model's own choices: a line takes 20 us, and one that the blocks behind can't take is lost,
// as the sensor's are.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "machine/core/clock.h"
#include "machine/soc/image/block_parts.h"
#include "machine/soc/image/raster_dma.h"
#include "machine/soc/scan/sensor_line.h"

namespace machine {

class test_input : public device {
public:
    test_input(std::uint32_t base, interrupt_line interrupt, line_output output);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    void schedule();
    void read_line();

    interrupt_collector interrupts_;
    std::uint32_t config_ = 0;
    raster_dma engine_;
    test_pixel_joiner pixels_;
    std::vector<std::uint32_t> words_;
    event line_{[this] { read_line(); }};
};

}  // namespace machine
