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

// Joins the interrupts of a block's parts into the block's one line. Input n is bit n of status().
class interrupt_collector : public interrupt_controller {
public:
    explicit interrupt_collector(interrupt_line output) : output_{output} {}

    interrupt_line input(unsigned number) { return {*this, number}; }
    std::uint32_t status() const { return status_; }

    void set_input(unsigned number, bool high) override
    {
        status_ = (status_ & ~(1u << number)) | std::uint32_t{high} << number;
        output_.set(status_ != 0);
    }

private:
    interrupt_line output_;
    std::uint32_t status_ = 0;
};

}  // namespace machine
