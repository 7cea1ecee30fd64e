// plain_blocks.h: the blocks whose registers only keep what the firmware writes, and those of them
// that don't read 0 after a reset.
#pragma once

#include <cstdint>
#include <span>

namespace machine {

struct plain_block {
    std::uint32_t base;
    std::uint32_t size;
};
std::span<const plain_block> plain_blocks();

struct reset_value {
    std::uint32_t address;
    std::uint32_t value;
};
std::span<const reset_value> reset_values();

}  // namespace machine
