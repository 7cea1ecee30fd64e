// memory.h: the board's RAM and the stacks of its threads, at places that fit a 32-bit register.
//
//   0x00400000  the program's image: code, constants, static data (in tests also that of libraries)
//   0x60000000  RAM, as much as the boot words say
//   after it    the stacks
//   0x7FFF8000  the end: the address sanitizer claims what follows
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace machine {

constexpr std::uint32_t ram_base = 0x60000000;

// Gives the board its RAM. Called once, before anything else.
void fit_ram(std::uint32_t size);
std::span<std::byte> ram();

// A stack of at least `size` bytes, filled with stack_fill, which costs the host only what is used.
// Ends the program when there is no room left.
std::span<std::byte> take_stack(std::size_t size);
void give_stack_back(std::span<std::byte> stack);
constexpr std::byte stack_fill{0xA5};

// Whether a device may read and write there: RAM, stacks, and the program's image.
bool is_memory(std::uint32_t address, std::uint32_t size);

}  // namespace machine
