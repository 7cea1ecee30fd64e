// block_parts.h: small pieces that the image blocks are put together from.
#pragma once

#include <cstdint>

#include "machine/soc/interrupt_line.h"
#include "machine/soc/register_block.h"

namespace machine {

constexpr std::uint32_t register_page = 0x1000;  // the bytes that most parts take on the bus

constexpr std::uint32_t bit_field(std::uint32_t word, unsigned first_bit, unsigned width = 1)
{
    return word >> first_bit & ((1u << width) - 1);
}

// Plain registers that attach themselves to the bus.
class attached_registers : public register_block {
public:
    explicit attached_registers(std::uint32_t base, std::uint32_t size = register_page)
        : register_block{size}
    {
        attach(base, size, *this);
    }
};

// Joins the interrupts of a block's parts into the block's one line. Input n is bit n of status()
// and of enabled().
class interrupt_collector : public interrupt_controller {
public:
    static constexpr std::uint32_t no_inputs = 0;
    static constexpr std::uint32_t all_inputs = ~0u;

    explicit interrupt_collector(interrupt_line output, std::uint32_t enabled = all_inputs)
        : output_{output}, enabled_{enabled}
    {
    }

    interrupt_line input(unsigned number) { return {*this, number}; }
    std::uint32_t status() const { return status_; }
    std::uint32_t enabled() const { return enabled_; }

    void enable(std::uint32_t inputs)
    {
        enabled_ = inputs;
        update_output();
    }

    void set_input(unsigned number, bool high) override
    {
        status_ = (status_ & ~(1u << number)) | std::uint32_t{high} << number;
        update_output();
    }

private:
    void update_output() { output_.set((status_ & enabled_) != 0); }

    interrupt_line output_;
    std::uint32_t enabled_;
    std::uint32_t status_ = 0;
};

}  // namespace machine
