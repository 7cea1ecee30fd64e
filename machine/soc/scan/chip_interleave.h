// chip_interleave.h: joins the pixels of a sensor that is read out in three segments side by side.
//
// The segments take turns in a line. Each begins with dummy pixels, which are dropped. Three output
// engines write the segments of a row one after another into memory, and an input engine reads the
// row back for the next block. In bypass, lines pass as they are.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "machine/soc/image/block_parts.h"
#include "machine/soc/image/raster_dma.h"
#include "machine/soc/scan/sensor_line.h"

namespace machine {

class chip_interleave {
public:
    // `base` is that of the first engine. The block's own registers come after all engines.
    chip_interleave(std::uint32_t base, interrupt_line interrupt, line_output output);

    void take_line(const sensor_line &line);

private:
    static constexpr unsigned segments = 3;

    void split(std::span<const std::uint16_t> pixels);

    line_output output_;
    std::array<raster_dma, segments> writers_;
    raster_dma reader_;
    attached_registers registers_;

    std::array<std::vector<std::uint16_t>, segments> segments_;
    std::vector<std::uint16_t> row_;
};

}  // namespace machine
