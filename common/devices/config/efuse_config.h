// efuse_config.h: the banks of the chip's fuses.
#pragma once

#include <cstdint>

// In this product a bank's place in the configuration, its number and its index are all the same.
struct efuse_bank_t {
    std::uint32_t base;   // of its registers
    std::uint32_t bank;   // its number
    std::uint32_t index;  // what it is for isn't known
};
unsigned efuse_bank_count();
// `bank_num` counts from 0, by the address of the registers. Returns 0.
int efuse_config(unsigned bank_num, const efuse_bank_t **config);
