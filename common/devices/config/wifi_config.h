// wifi_config.h: the power switch of the Wi-Fi module, and the transmit power that it may use.
#pragma once

#include <cstdint>

void wifi_module_power_open();

// Return -1 when the switch was never opened.
int wifi_module_power_on();
int wifi_module_power_off();

// Stores 1 while the module is on, else 0.
int wifi_module_power_state(std::uint8_t *state);

constexpr std::uint32_t wifi_cal_size = 404;  // bytes
// The transmit power that a region allows (a code as in wifi_settings.h), as the command that sets
// it in the module. Returns 0.
int wifi_cal_config(std::uint8_t region, const std::uint8_t **config);
