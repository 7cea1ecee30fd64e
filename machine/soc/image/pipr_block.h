// pipr_block.h: the raster print pipeline, which turns one plane into dots.
//
//     input 0 -> scaler -> tone table -> threshold halftone or error diffusion -> MIP -> output
//                              \-> accumulator
//     input 1 -> text pad -> scaler ----------------------------------------------^
//
// The model's own choices, where the chip's behaviour isn't known:
// - The tone table's low byte goes to the halftone, its high byte to the accumulator.
// - The threshold halftone makes dots of the output's depth. Other depths are converted to it.
// - The MIP repeats rows and counts toner. Its windows and its tables have no effect, nor have the
//   pads' margins, the edger (edge enhancement) and the YIPI, whose purpose isn't known.
// - Rows are cut, or padded with white, to the output's line size.
// - No stage delays rows. Finished rows wait in a queue, and the output takes as many as its buffer
//   holds, once the input has run dry. At the end of the image it gets white for those it lacks.
// - Screen phase, carried errors and queued rows belong to an image, and outlive resets. The start
//   of an image puts a new number in the MIP's first save/restore register, so a driver that
//   restores that register can work on several images in turn.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "machine/core/clock.h"
#include "machine/soc/image/block_parts.h"
#include "machine/soc/image/halftones.h"
#include "machine/soc/image/pipr_registers.h"
#include "machine/soc/image/raster_dma.h"
#include "machine/soc/image/udma.h"

namespace machine {

class pipr_block : public device {
public:
    pipr_block(std::uint32_t base, interrupt_line interrupt);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    static constexpr unsigned most_images = 8;

    struct input_channel {
        input_channel(std::uint32_t base, interrupt_line interrupt,
                      std::function<void()> on_buffer);

        udma engine;
        attached_registers core;
    };

    struct image_state {
        std::uint32_t y = 0;
        std::vector<std::byte> partial_row;  // input that doesn't fill a row yet
        error_diffusion::carried_errors errors;
        std::vector<std::byte> finished;
    };

    void schedule();
    void work();
    void consume(input_channel &input);
    void begin_buffer(const udma &engine);
    void process_row(input_channel &input, std::span<const std::byte> packed);
    unsigned halftone();
    void apply_tone_table();
    void queue_row();
    void deliver();

    bool is_text(const input_channel &input) const { return &input == &inputs_[1]; }
    image_state &image() { return images_[mip_.image() % most_images]; }

    interrupt_collector interrupts_;
    std::uint32_t config_ = 0;
    input_channel inputs_[2];
    attached_registers contone_pad_, text_pad_, scaler_, tone_table_, threshold_, diffusion_, yipi_;
    edger_registers edger_;
    accumulator_registers accumulator_;
    mip_registers mip_;
    raster_dma output_;

    // Read from the registers at the start of each input buffer.
    std::array<std::uint16_t, 256> tones_{};
    threshold_halftone screen_;
    error_diffusion diffuser_;

    std::array<image_state, most_images> images_;
    std::uint32_t images_started_ = 0;
    bool was_fed_ = false;  // an input buffer has ended since the last output chain did
    pixel_row row_;
    event slice_{[this] { work(); }};
};

}  // namespace machine
