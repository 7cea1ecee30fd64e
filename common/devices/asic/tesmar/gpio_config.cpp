// gpio_config.cpp: the chip's banks of pins.
#include "common/devices/config/gpio_config.h"

#include <iterator>

#include "common/devices/config/hand_out.h"

int gpio_config(const gpio_platform_config_t **config)
{
    // Number, registers, interrupt, pins, and whether it must be saved across the core's sleep.
    static constexpr gpio_bank_config_t banks[] = {
        {0, 0xFD040000, 17, 32, false}, {1, 0xF8040000, 48, 32, true},
        {2, 0xF8041000, 49, 32, true},  {3, 0xF8042000, 68, 26, true},
        {4, 0xFD041000, 69, 5, false},
    };
    static constexpr gpio_platform_config_t platform = {std::size(banks), banks};
    return hand_out(&platform, config);
}
