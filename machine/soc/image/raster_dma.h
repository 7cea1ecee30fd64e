// raster_dma.h: the DMA engine on both sides of a JBIG block and at the end of the raster pipeline.
// It walks a chain of descriptors: control word, buffer address, length, next descriptor.
//
// The driver retires one descriptor for each interrupt, so the engine stays on a finished
// descriptor until that interrupt is acknowledged. Control bit 7 marks the end of the image.
// Switching the engine on drops the chain that it had.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

#include "machine/core/bus.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class raster_dma : public device {
public:
    enum direction { input, output };

    // `on_buffer` is called when the engine may have a new buffer.
    raster_dma(const char *name, direction way, interrupt_line interrupt,
               std::function<void()> on_buffer);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

    bool has_buffer() const;
    // What is left of the current buffer.
    std::span<std::byte> buffer() const { return has_buffer() ? rest_ : std::span<std::byte>{}; }
    // So many bytes were moved. That finishes the descriptor if none are left.
    void advance(std::size_t bytes);
    // The image has ended: finishes a descriptor that is partly used.
    void end_short();

    // Of the current descriptor.
    bool ends_image() const;
    bool ends_chain() const;

    bool input_has_ended() const { return input_ended_; }
    unsigned bits_per_pixel() const;
    std::uint32_t line_bytes() const { return line_bytes_; }

private:
    enum class phase { idle, moving, awaiting_acknowledge };

    struct descriptor {
        std::uint32_t control, address, length, next;
    };

    void load(std::uint32_t address);
    void finish(std::uint32_t cause);
    void acknowledge(std::uint32_t causes);
    void reset();
    void raise(std::uint32_t causes);

    const char *name_;
    direction direction_;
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
    bool input_ended_ = false;
};

}  // namespace machine
