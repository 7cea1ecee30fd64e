// jbig_block.h: a JBIG block: the coder's registers, with its input and output DMA engines on the
// two register pages that follow.
//
// The model's own choices, where the chip's behaviour isn't known:
// - Configuration bit 14 selects the three-line template. Bits 0 to 9, 12 and 15 have no effect.
// - The core interrupts once, when all its output is in memory: with status bit 3 (decoded), bit 4
//   (encoded), or an error: bit 16 impossible parameters, 17 bad data, 18 input ended too early.
// - An image that ends inside an output buffer finishes that descriptor as "ended short".
// - Input that follows the end of the image is read and dropped.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/soc/image/jbig_coder.h"
#include "machine/soc/image/raster_dma.h"

namespace machine {

class jbig_block : public device {
public:
    enum kind { codec, decoder };  // a decoder can't encode

    jbig_block(std::uint32_t base, kind abilities, interrupt_line core, interrupt_line input,
               interrupt_line output);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    void set_control(std::uint32_t value);
    void start();
    void schedule();
    void work();
    void code();
    bool drain();
    void stop_with(std::uint32_t status);
    void set_status(std::uint32_t status);

    kind kind_;
    interrupt_line interrupt_;
    raster_dma input_, output_;

    std::uint32_t config_ = 0;
    std::uint32_t status_ = 0;
    std::uint32_t control_ = 0;
    std::uint32_t width_ = 0, height_ = 0, stripe_rows_ = 0;

    std::unique_ptr<jbig_coder> coder_;  // null unless the core runs
    bool image_done_ = false;
    std::vector<std::byte> produced_;  // waits for room in an output buffer
    event slice_{[this] { work(); }};
};

}  // namespace machine
