// efuse_config.h: the banks of the chip's fuses.
#pragma once

#include <cstdint>

struct efuse_bank_t {
    std::uint32_t base;
    std::uint32_t bank;
    std::uint32_t size;
    std::uint32_t index;
};
unsigned efuse_bank_count();
int efuse_config(unsigned bank_num, const efuse_bank_t **config);
