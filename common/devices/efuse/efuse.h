// efuse.h: where the banks of the chip's fuses are.
#pragma once

#include <cstdint>

// Reads the banks from the configuration. Returns how many there are, or 0 when memory is short.
unsigned efuse_table_load();

// Both need efuse_table_load(). The address of a bank's registers, by its place in the
// configuration; and a bank's number, by the `index` that the configuration gives it.
std::uint32_t efuse_bank_base(unsigned position);
std::uint32_t efuse_bank_id(unsigned index);
