// pwr_mgr.h: which drivers want to know when the printer saves power.
#pragma once

#include <cstdint>

enum pwr_mgr_level_t : std::uint8_t {
    pwr_mgr_on_e,
    pwr_mgr_reduced_power_e,
    pwr_mgr_lowest_power_e,
    pwr_mgr_off_e,
};

// Carries out a change of level. Answers 1, and says with pwr_mgr_powered_up() or
// pwr_mgr_powered_down() that the driver's block has followed.
using pwr_mgr_callback_t = int (*)(std::uint8_t level, std::uint8_t command);

// Has every driver follow to that level: on the way down by their orders, on the way up in reverse.
void pwr_mgr_change_level(pwr_mgr_level_t level);

// --- for drivers

// Returns the driver's id. A name of up to 10 characters is copied; a known one is taken over.
int pwr_mgr_register_driver(const char *name, pwr_mgr_callback_t callback, std::uint8_t order);
// The deepest level that the driver knows. It isn't asked for more.
int pwr_mgr_set_driver_mode(const char *name, std::uint8_t mode);

void pwr_mgr_powered_up(int driver);
void pwr_mgr_powered_down(int driver);
