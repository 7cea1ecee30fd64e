// jpeg_block.h: the JPEG codec: one core that encodes or decodes, a colour converter, and a DMA
// channel for each of pixels in, pixels out, coded data in and coded data out.
//
// The model's own choices, where the chip's behaviour isn't known:
// - The core starts when input arrives after a reset: pixels with control bit 0 set, else coded
//   data. It waits for as long as input or output buffers are lacking.
// - The encoder takes whole MCU rows. The size register, read anew for each, ends the image; the
//   header keeps the height that it was written with.
// - Decoded rows are padded to the output line width, and to whole MCU rows.
// - An output link finishes when it is full or the image ends. The core then reports "done" and
//   "end of image". Input that follows is read and dropped.
// - The count of coded bytes begins anew with each chain.
// - Damaged data stops the core with an error bit: 31 wrong restart marker, 30 marker within the
//   data, 29 no such code, 28 a header or settings that it can't work with.
// - Both directions take their codes from the decoder's table windows. The encoder's window and
//   the pixel formatters only keep their values: pixels are packed bytes.
#pragma once

#include <optional>

#include "machine/core/clock.h"
#include "machine/soc/image/block_parts.h"
#include "machine/soc/image/jpeg_coder.h"
#include "machine/soc/image/udma.h"

namespace machine {

class jpeg_block : public device {
public:
    jpeg_block(std::uint32_t base, interrupt_line interrupt);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    // Registers of which three form an interrupt: enable, pending and clear, in this order. The
    // first is at the offset `enable`.
    class interrupt_registers : public register_block {
    public:
        interrupt_registers(std::uint32_t size, std::uint32_t enable, interrupt_line line);
        void write(std::uint32_t offset, std::uint32_t value) override;
        void raise(std::uint32_t causes);
        void clear_all();

    private:
        void set_pending(std::uint32_t causes);

        const std::uint32_t enable_, pending_, clear_;  // offsets of the three
        interrupt_line line_;
    };

    struct channel {
        // `number`, from 0 to 3, chooses its two inputs of interrupts_.
        channel(jpeg_block &block, const char *name, std::uint32_t base, unsigned number,
                udma::link_format format, std::uint32_t enable_register);
        udma engine;
        interrupt_registers registers;
    };

    struct top_registers : attached_registers {
        top_registers(jpeg_block &block, std::uint32_t base);
        std::uint32_t read(std::uint32_t offset) override;
        void write(std::uint32_t offset, std::uint32_t value) override;
        jpeg_block &block;
    };

    enum class phase { idle, coding, draining, ended };

    void reset();
    void schedule();
    void work();
    void start_encoder();
    void start_decoder();
    void encode();
    void decode();
    bool drain();
    void end_image();
    bool stop_on_fault(jpeg_fault fault);

    bool encodes();
    channel &input() { return encodes() ? pixels_in_ : coded_in_; }
    channel &output() { return encodes() ? coded_out_ : pixels_out_; }
    jpeg_frame frame();
    // Tables are in the order DC 0, AC 0, DC 1, AC 1. Bit n of `lengths` is set when there are
    // codes of n + 1 bits.
    jpeg_frame::huffman_table huffman_table(unsigned index, std::uint32_t lengths);
    jpeg_matrix matrix();

    interrupt_collector interrupts_;
    interrupt_registers core_;
    top_registers top_;
    attached_registers converter_, formatter_in_, formatter_out_;
    channel pixels_in_, pixels_out_, coded_in_, coded_out_;

    phase phase_ = phase::idle;
    std::optional<jpeg_encoder> encoder_;
    std::optional<jpeg_decoder> decoder_;
    byte_vector band_;             // the next MCU row for the encoder
    std::size_t band_filled_ = 0;  // the bytes of it that have come
    std::size_t row_bytes_ = 0;
    std::uint32_t rows_encoded_ = 0;
    byte_vector produced_;     // waits for output buffers
    std::size_t drained_ = 0;  // the bytes of it that they have taken
    bool chain_is_new_ = true;
    event slice_{[this] { work(); }};
};

}  // namespace machine
