// efuse.h: where the banks of the chip's fuses are.
#pragma once

#include <cstdint>

// Reads the banks from the configuration. Returns how many there are, or 0 when memory is short.
unsigned efuse_table_load();

// --- after efuse_table_load()

// The address of the registers of the bank at this place in the configuration.
std::uint32_t efuse_bank_base(unsigned position);
// The number of the bank that has this `index` (see efuse_config.h).
std::uint32_t efuse_bank_id(unsigned index);
