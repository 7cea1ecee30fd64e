// bus.h: how the firmware reaches the hardware: registers by address, and memory as devices see it.
#pragma once

#include <cstdint>

// Reads and writes `address`: a register (of 32 bits), or a byte or half word of the flash window
// and on-chip memory. Where nothing answers, the access is a data abort.
std::uint32_t bus_read32(std::uint32_t address);
std::uint16_t bus_read16(std::uint32_t address);
std::uint8_t bus_read8(std::uint32_t address);
void bus_write32(std::uint32_t address, std::uint32_t value);
void bus_write16(std::uint32_t address, std::uint16_t value);
void bus_write8(std::uint32_t address, std::uint8_t value);

// Changes only the bits of a register that `mask` names.
inline void bus_write_bits(std::uint32_t address, std::uint32_t mask, std::uint32_t value)
{
    bus_write32(address, (bus_read32(address) & ~mask) | (value & mask));
}

// Where the boot loader leaves its results, in on-chip memory.
enum board_boot_word : std::uint32_t {
    boot_bus_mhz = 0xFF200004,
    boot_cpu_mhz = 0xFF200008,
    boot_ddr_size = 0xFF20000C,
};

// --- memory

// Where RAM begins.
extern const std::uint32_t board_ram_base;

// Whether firmware and devices may use that memory: RAM, the threads' stacks, and the firmware's
// image.
bool board_is_memory(std::uint32_t address, std::uint32_t size = 1);

// The 32-bit word that stands for a pointer in a register, a descriptor or a 32-bit argument, and
// back. Null is 0. A pointer to anything but what board_is_memory() says is a data abort; the way
// back checks nothing.
std::uint32_t bus_address(const volatile void *pointer);
void *bus_pointer_to(std::uint32_t address);

template <typename T>
T *bus_pointer(std::uint32_t address)
{
    return static_cast<T *>(bus_pointer_to(address));
}

template <typename Result, typename... Arguments>
std::uint32_t bus_address(Result (*function)(Arguments...))
{
    return bus_address(reinterpret_cast<const void *>(function));
}
