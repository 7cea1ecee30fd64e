// i2c_config.h: the I2C controller.
#pragma once

#include <cstdint>

struct i2c_block_t {
    std::uint32_t base;
    unsigned interrupt;
};
// Returns 0.
int i2c_config(const i2c_block_t **config);
