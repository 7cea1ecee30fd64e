// efuse_config.h: the banks of the chip's fuses.
#pragma once

#include <cstdint>

struct efuse_bank_t {
    std::uint32_t base;   // of its registers
    std::uint32_t bank;   // its number
    std::uint32_t index;  // by which efuse_bank_id() finds the number
};
unsigned efuse_bank_count();
// `bank_num` counts from 0, by the address of the registers. Returns 0.
int efuse_config(unsigned bank_num, const efuse_bank_t **config);
