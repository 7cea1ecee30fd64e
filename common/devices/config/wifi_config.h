// wifi_config.h: the power switch of the Wi-Fi module, and its transmit power.
#pragma once

#include <cstdint>

// Takes the switch's pin, and leaves the module off.
void wifi_module_power_open();

// Return -1 when the switch was never opened.
int wifi_module_power_on();
int wifi_module_power_off();

// Stores 1 while the module is on, else 0. Returns 0.
int wifi_module_power_state(std::uint8_t *state);

constexpr std::uint32_t wifi_cal_size = 404;
// The transmit power that a region (wifi_region_us or its like) allows, as the W5J2's command
// WLAN_CMD_REGION_POWER of wifi_cal_size bytes. An unknown region gets what is allowed everywhere.
// Returns 0.
int wifi_cal_config(std::uint8_t region, const std::uint8_t **config);
