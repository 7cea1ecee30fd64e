// gpio_config.h: the chip's banks of pins.
#pragma once

#include <cstdint>

struct gpio_bank_config_t {
    std::uint8_t bank;
    std::uint32_t base;
    unsigned interrupt;
    std::uint32_t number_of_pins;
    bool saved_across_sleep;  // it loses its power while the core sleeps
};

struct gpio_platform_config_t {
    std::uint32_t number_of_banks;
    const gpio_bank_config_t *banks;
};

// Returns 0.
int gpio_config(const gpio_platform_config_t **config);
