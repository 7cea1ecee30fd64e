// shading_stage.h: evens out the pixels of the sensor, with a dark level and a gain for each.
//
//     corrected = pixel <= D ? 0 : P * (pixel - D) >> 15        at most 65535
//
//     D = (dark level * DMULT >> shift) + DOFF                  at most 0x7FFF
//     P = (gain       * PMULT >> shift) + POFF                  at most 0x7FFFF
//
// The quadratic term that may follow pulls the middle of the range up or down.
//
// A table entry has 24 or 32 bits: 12 bits of dark level, 12 of gain, and 8 for the quadratic term.
// The table holds a plane for each colour of the scan. The engine reads it once, and it then serves
// every line.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "machine/soc/image/block_parts.h"
#include "machine/soc/image/raster_dma.h"
#include "machine/soc/scan/sensor_line.h"

namespace machine {

// Registers that tell whether they were written.
class watched_registers : public attached_registers {
public:
    using attached_registers::attached_registers;

    void write(std::uint32_t offset, std::uint32_t value) override
    {
        attached_registers::write(offset, value);
        written_ = true;
    }
    bool take_written() { return std::exchange(written_, false); }

private:
    bool written_ = true;  // by the reset
};

class shading_stage {
public:
    // The first two are bus addresses.
    shading_stage(std::uint32_t registers, std::uint32_t table_engine, interrupt_line interrupt);

    // Corrects the pixels of a line in place. Without table entries for all of them it does
    // nothing.
    void process(line_color color, std::span<std::uint16_t> pixels);

private:
    // What the table has for each pixel, scaled.
    struct factors {
        std::vector<std::uint32_t> gain;
        std::vector<std::uint16_t> dark;
        std::vector<std::uint8_t> quadratic;
    };

    void read_table();
    void prepare();
    void correct_quadratic(std::span<std::uint16_t> pixels, std::size_t first);

    watched_registers registers_;
    raster_dma engine_;
    std::vector<std::byte> table_;
    bool table_is_new_ = false;
    factors factors_;
};

}  // namespace machine
