// hwconfig.h: the board: its clocks, its memory, its reset. The product layer (oem/) defines it.
#pragma once

#include <cstdint>

// Success, as many drivers return it, and the getters in this folder's *_config.h files.
constexpr int OK = 0;

// --- clocks, in MHz

// Reads the values that the boot loader left. Called once, before any getter.
void hwconfig_read_boot_words();
// Tells the blocks that derive their timing from a clock how fast it is.
void hwconfig_apply_clocks();

std::uint32_t hwconfig_bus_mhz();
std::uint32_t hwconfig_cpu_mhz();
std::uint32_t hwconfig_scan_mhz();

// --- memory: addresses, and sizes in bytes. The `reserved_top` bytes at the top of RAM, from the
// cached end on, are uncached, for memory shared with devices.

std::uint32_t hwconfig_ddr_base();
std::uint32_t hwconfig_ddr_size();
std::uint32_t hwconfig_reserved_top();
std::uint32_t hwconfig_cached_end();
// 1 or 0.
int hwconfig_is_cached_addr(std::uint32_t address);

// --- the chip

void hwconfig_asic_id(std::uint32_t *platform, std::uint32_t *major, std::uint32_t *minor);
// The chip resets shortly after the return.
void hwconfig_system_reset();

// Registers the command "hwconfig".
void hwconfig_cmd_init();
