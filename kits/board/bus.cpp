#include "kits/board/bus.h"

#include "machine/core/bus.h"
#include "machine/core/core.h"
#include "machine/core/memory.h"

const std::uint32_t board_ram_base = machine::ram_base;

std::uint32_t bus_read32(std::uint32_t address)
{
    return machine::read_bus(address, 4);
}

std::uint16_t bus_read16(std::uint32_t address)
{
    return static_cast<std::uint16_t>(machine::read_bus(address, 2));
}

std::uint8_t bus_read8(std::uint32_t address)
{
    return static_cast<std::uint8_t>(machine::read_bus(address, 1));
}

void bus_write32(std::uint32_t address, std::uint32_t value)
{
    machine::write_bus(address, value, 4);
}

void bus_write16(std::uint32_t address, std::uint16_t value)
{
    machine::write_bus(address, value, 2);
}

void bus_write8(std::uint32_t address, std::uint8_t value)
{
    machine::write_bus(address, value, 1);
}

bool board_is_memory(std::uint32_t address, std::uint32_t size)
{
    return machine::is_memory(address, size);
}

std::uint32_t bus_address(const volatile void *pointer)
{
    auto address = reinterpret_cast<std::uintptr_t>(pointer);
    // A pointer into the host's heap has no bus address.
    if (pointer &&
        (address > UINT32_MAX || !machine::is_memory(static_cast<std::uint32_t>(address), 1)))
        machine::raise_data_abort(static_cast<std::uint32_t>(address));
    return static_cast<std::uint32_t>(address);
}

void *bus_pointer_to(std::uint32_t address)
{
    return reinterpret_cast<void *>(static_cast<std::uintptr_t>(address));
}
