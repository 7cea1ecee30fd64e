// pipp_block.h: the colour print pipeline, which turns packed pixels into planes of toner.
//
//     input 0 -> colour converter -> plane splitter -> outputs 0 to 3
//
// The model's own choices, where the chip's behaviour isn't known:
// - A link holds one window of four rows, or of eight, of which the middle four come out.
// - A pixel has three bytes (red, green, blue), or one while the converter is bypassed.
// - Splitter mode 4 sends cyan, magenta, yellow and black to outputs 0 to 3; mode 0 sends only the
//   plane of the mono channel; mode 2 sends whole pixels to output 0.
// - Rows are cut, or padded with 0, to each output's line width.
// - Input 1, the pads, colour replacement, text merge and trapping only keep their registers.
#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "machine/core/clock.h"
#include "machine/soc/image/block_parts.h"
#include "machine/soc/image/color_converter.h"
#include "machine/soc/image/udma.h"

namespace machine {

class pipp_block : public device {
public:
    pipp_block(std::uint32_t base, interrupt_line interrupt);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    struct channel {
        channel(std::uint32_t base, interrupt_line interrupt, std::function<void()> on_buffer);
        std::uint32_t line_bytes();

        udma engine;
        attached_registers core;
    };

    void schedule();
    void work();
    bool is_used(unsigned output);
    void process_window();
    void send_row(std::span<const std::byte> row, unsigned output);

    interrupt_collector interrupts_;
    std::uint32_t config_ = 0;
    std::deque<channel> inputs_, outputs_;
    std::deque<attached_registers> plain_stages_;
    color_converter converter_;
    attached_registers splitter_;

    std::vector<std::byte> window_, output_row_;
    std::vector<std::uint32_t> toners_;
    event slice_{[this] { work(); }};
};

}  // namespace machine
