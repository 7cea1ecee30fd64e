// raster_dma.h: the DMA engine on both sides of a JBIG block, at the end of the raster pipeline and
// around the scan blocks. It walks a chain of descriptors: control word, buffer address, length,
// next descriptor.
//
// Bits of the control word:
//
//     0   the chain ends here
//     1   the engine interrupts after this descriptor, if its chain is a growing one
//     7   the image ends here
//     16  the engine owns the descriptor. It clears the bit when it has finished.
//
// Switching the engine on drops the chain that it had.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

#include "machine/core/bus.h"
#include "machine/soc/image/dma_copy.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class raster_dma : public device {
public:
    enum direction { input, output };

    // How it goes on at the end of a descriptor.
    enum class chain {
        // The driver retires one descriptor for each interrupt, so the engine waits until that is
        // acknowledged.
        acknowledged,
        // The driver appends to the chain while the engine works. The engine goes on at once. Where
        // it has stopped, it looks again, when there is more to move, whether the chain still ends
        // there.
        growing,
        // The chain is a ring that the engine keeps: it ignores the control words.
        endless,
    };

    // `on_buffer` is called when the driver's writes may have given the engine a buffer.
    raster_dma(const char *name, direction way, interrupt_line interrupt,
               std::function<void()> on_buffer, chain kind = chain::acknowledged);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

    bool has_buffer() const;
    // What is left of the current buffer.
    std::span<std::byte> buffer() const { return has_buffer() ? rest_ : std::span<std::byte>{}; }
    // So many bytes were moved. That finishes the descriptor if none are left.
    void advance(std::size_t bytes);
    // Copy to or from the chain's memory, as far as there are buffers. Return the bytes moved.
    std::size_t put(std::span<const std::byte> from) { return put_into(*this, from); }
    std::size_t take(std::span<std::byte> into) { return take_from(*this, into); }
    // The image has ended: finishes a descriptor that is partly used.
    void end_short();

    // Whether the image, or the chain, ends with the current descriptor.
    bool ends_image() const;
    bool ends_chain() const;

    // Whether a descriptor that ends an image was finished since the last reset.
    bool has_finished_image() const { return has_finished_image_; }
    unsigned bits_per_pixel() const;
    std::uint32_t line_bytes() const { return line_bytes_; }
    std::uint32_t config() const { return config_; }
    bool is_enabled() const;
    // For a growing chain: goes on if the driver has appended to it.
    void look_again();

private:
    enum class phase { idle, moving, awaiting_acknowledge, stopped };

    struct descriptor {
        std::uint32_t control, address, length, next;
    };

    void load(std::uint32_t address);
    std::uint32_t read_control() const;
    void finish(std::uint32_t cause);
    void acknowledge(std::uint32_t causes);
    void reset();
    void raise(std::uint32_t causes);
    void update_interrupt();

    const char *name_;
    direction direction_;
    chain chain_;
    interrupt_line interrupt_;
    std::function<void()> on_buffer_;

    std::uint32_t config_ = 0;
    std::uint32_t line_bytes_ = 0;
    std::uint32_t causes_enabled_ = 0;
    std::uint32_t causes_ = 0;

    phase phase_ = phase::idle;
    std::uint32_t descriptor_address_ = 0;
    descriptor current_{};
    std::span<std::byte> rest_;
    bool has_finished_image_ = false;
};

}  // namespace machine
