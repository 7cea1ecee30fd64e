// efuse.h: where the banks of the chip's fuses are.
#pragma once

#include <cstdint>

// Reads the banks from the configuration. Returns how many there are, or 0 when memory is short.
unsigned efuse_table_load();

// The address of a bank's registers, in the order of the configuration. Needs efuse_table_load().
std::uint32_t efuse_bank_base(unsigned position);
// The number of the bank that the configuration lists with that index.
std::uint32_t efuse_bank_id(unsigned index);
