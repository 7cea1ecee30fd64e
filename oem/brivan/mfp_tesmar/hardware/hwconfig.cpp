// hwconfig.cpp: clocks, memory and reset of the machine.
#include "common/devices/config/hwconfig.h"

#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t chip_id = 0xFD000000;
constexpr std::uint32_t bus_clock_register = 0xFD030000;
constexpr std::uint32_t video_clock_register = 0xF9808100;
constexpr std::uint32_t video_clock_value = 240;  // presumably MHz

constexpr std::uint32_t scan_mhz = 250;
constexpr std::uint32_t reserved_top = 0x100000;  // bytes

// The watchdog, which resets the chip when it is stopped without a kick.
constexpr std::uint32_t watchdog_control = 0xFD020000;
constexpr std::uint32_t watchdog_timer_control = 0xFD020008;
constexpr std::uint32_t watchdog_on = 1u << 31;
constexpr std::uint32_t timer_on = 1u << 0;
constexpr std::uint32_t timer_periodic = 1u << 1;

struct {
    std::uint32_t bus_mhz = 0;
    std::uint32_t cpu_mhz = 0;
    std::uint32_t ddr_size = 0;
} found;

void set_bits(std::uint32_t address, std::uint32_t bits)
{
    bus_write_bits(address, bits, bits);
}

}  // namespace

void hwconfig_read_boot_words()
{
    found.bus_mhz = bus_read32(boot_bus_mhz);
    if (found.bus_mhz == 200)
        found.bus_mhz = 198;  // what the PLL then really yields
    found.cpu_mhz = bus_read32(boot_cpu_mhz);
    found.ddr_size = bus_read32(boot_ddr_size);
    hwconfig_apply_clocks();
}

void hwconfig_apply_clocks()
{
    bus_write32(bus_clock_register, found.bus_mhz);
    bus_write32(video_clock_register, video_clock_value);
}

std::uint32_t hwconfig_bus_mhz()
{
    return found.bus_mhz;
}

std::uint32_t hwconfig_cpu_mhz()
{
    return found.cpu_mhz;
}

std::uint32_t hwconfig_scan_mhz()
{
    return scan_mhz;
}

std::uint32_t hwconfig_ddr_base()
{
    return board_ram_base;
}

std::uint32_t hwconfig_ddr_size()
{
    return found.ddr_size;
}

std::uint32_t hwconfig_reserved_top()
{
    return reserved_top;
}

std::uint32_t hwconfig_cached_end()
{
    return hwconfig_ddr_base() + found.ddr_size - reserved_top;
}

int hwconfig_is_cached_addr(std::uint32_t address)
{
    // The program's image lies below RAM and the threads' stacks above it. They are cached like it.
    bool on_stack = address >= hwconfig_ddr_base() + found.ddr_size && board_is_memory(address);
    return address < hwconfig_cached_end() || on_stack;
}

void hwconfig_asic_id(std::uint32_t *platform, std::uint32_t *major, std::uint32_t *minor)
{
    std::uint32_t id = bus_read32(chip_id);
    *platform = id >> 8 & 0xFF;
    *major = id >> 4 & 0xF;
    *minor = id & 0xF;
}

void hwconfig_system_reset()
{
    set_bits(watchdog_timer_control, timer_periodic);
    set_bits(watchdog_timer_control, timer_on);
    set_bits(watchdog_control, watchdog_on);
    bus_write32(watchdog_control, 0);
}
