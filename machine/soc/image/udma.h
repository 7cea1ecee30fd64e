// udma.h: the DMA engine of the JPEG codec and the print pipelines. It walks a chain of links and
// lends each link's memory to the block that it belongs to, which reads or writes there.
//
//     word 0     control: bit 0 ends the chain, bit 1 interrupts, bit 24 is set while the engine
//                owns the link. The other bits are the block's.
//     word 1     length in bytes
//     word 2     address
//     word 3     next link
//     words 4-7  only in links with regions: first and last byte of region 1 and of region 2. A
//                transfer that reaches the end of region 1 goes on at the start of region 2.
//
// The model's own choices, where the chip's behaviour isn't known:
// - Clearing the enable bit drops the chain and the pending interrupts.
// - After a link that interrupts, the engine waits for the acknowledgement, so that the descriptor
//   register names that link in the handler.
// - The burst address is the end of what was moved. The burst length is 0, with bit 8 set on a link
//   that ends its chain.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

#include "machine/core/bus.h"
#include "machine/soc/image/dma_copy.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class udma : public device {
public:
    enum link_format { plain_links, links_with_regions };

    // The registers of the block's own side of the channel follow at this offset.
    static constexpr std::uint32_t size = 0x800;

    // `on_buffer` is called when the driver's writes may have given the engine a buffer.
    udma(const char *name, std::uint32_t base, link_format format, interrupt_line interrupt,
         std::function<void()> on_buffer);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

    // Whether it works on a chain. It has no buffer while it waits for an acknowledgement.
    bool is_busy() const { return phase_ != phase::idle; }
    bool has_buffer() const { return phase_ == phase::moving; }

    // The current link: its control word, and how much of it is left.
    std::uint32_t control() const { return link_.control; }
    std::uint32_t bytes_left() const { return left_; }
    bool at_link_start() const { return left_ == link_.length; }
    // The next stretch of its memory.
    std::span<std::byte> buffer() const { return has_buffer() ? rest_ : std::span<std::byte>{}; }

    // So many bytes of buffer() were moved. That finishes the link if none are left.
    void advance(std::size_t bytes);
    // Finishes the link although bytes are left.
    void finish_link();

    // Copy from or to the chain's memory, as far as there are buffers. Return the bytes moved.
    std::size_t take(std::span<std::byte> into) { return take_from(*this, into); }
    std::size_t put(std::span<const std::byte> from) { return put_into(*this, from); }

private:
    enum class phase { idle, moving, awaiting_acknowledge };

    struct link {
        std::uint32_t control, length, address, next;
        std::uint32_t first_start, first_end, second_start, second_end;
    };

    void load(std::uint32_t address);
    void map(std::uint32_t address, std::uint32_t bytes);
    void go_on();
    void raise(std::uint32_t causes);
    void update_interrupt();

    const char *name_;
    link_format format_;
    interrupt_line interrupt_;
    std::function<void()> on_buffer_;

    std::uint32_t config_ = 0;
    std::uint32_t causes_enabled_ = 0;
    std::uint32_t causes_ = 0;

    phase phase_ = phase::idle;
    std::uint32_t link_address_ = 0;
    link link_{};
    std::uint32_t left_ = 0;
    std::uint32_t position_ = 0;  // the address of rest_
    std::span<std::byte> rest_;
};

}  // namespace machine
