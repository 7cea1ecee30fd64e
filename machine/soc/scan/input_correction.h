// input_correction.h: turns sensor lines into even rows of pixels, and writes them to memory.
//
//     line -> margins -> shading -> tone table -> packing -> one DMA channel for each colour
//
// The model's own choices, where the chip's behaviour isn't known:
// - The tone table takes the upper 10 bits of a pixel and interpolates between its entries. What it
//   gives has 8 bits, which go into both bytes of a wide pixel.
// - The scaler, the chip gaps and the replacement of bad pixels have no effect.
// - A row for a channel that is on, but has no buffer, is lost and counts as an overflow.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "machine/soc/image/block_parts.h"
#include "machine/soc/image/raster_dma.h"
#include "machine/soc/scan/sensor_line.h"
#include "machine/soc/scan/shading_stage.h"

namespace machine {

class input_correction : public device {
public:
    input_correction(std::uint32_t base, interrupt_line interrupt);

    // The common registers, and after them those of the normaliser.
    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

    void take_line(const sensor_line &line);

private:
    static constexpr unsigned planes = 3;

    // The registers of the chip gaps, in which some bits always read as 0.
    class gap_registers : public attached_registers {
    public:
        using attached_registers::attached_registers;
        void write(std::uint32_t offset, std::uint32_t value) override;
    };

    void prepare_tones();
    void apply_tones();
    void write_row(raster_dma &channel);

    interrupt_collector interrupts_;
    std::array<std::uint32_t, 2 * register_page / 4> registers_{};
    attached_registers margins_, second_margins_, scaler_, write_dma_common_;
    watched_registers tone_table_;
    gap_registers chip_gaps_;
    shading_stage shading_;
    std::array<raster_dma, planes> channels_;

    std::vector<std::uint16_t> tones_;  // by the value of the pixel
    std::vector<std::uint16_t> row_;
    std::vector<std::byte> packed_;
    test_pixel_joiner test_pixels_{[this](const sensor_line &line) { take_line(line); }};
};

}  // namespace machine
