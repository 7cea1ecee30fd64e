// pwr_schema.h: how deep the printer sleeps, and what may wake it.
//
// The board has its rules (see power_config.h), the user chooses the events, and the schema turns
// both into a level for each power driver.
#pragma once

#include <cstdint>

// Events that may wake the printer.
enum pwr_wake_event : std::uint32_t {
    PWR_WAKE_USB = 1 << 0,
    PWR_WAKE_ETHERNET = 1 << 1,
    PWR_WAKE_WIFI = 1 << 2,
    PWR_WAKE_PANEL = 1 << 3,
};
constexpr std::uint32_t pwr_wake_on_everything = 0x1F;  // the default; bit 4 has no event

// Return 0. The setting is non-volatile.
int pwr_schema_get_wake_on_events(std::uint32_t *mask);
int pwr_schema_set_wake_on_events(std::uint32_t mask);

// How long the printer saves power before it switches itself off; 0: it doesn't.
std::uint16_t pwr_schema_get_power_off_delay_in_minutes();
int pwr_schema_set_power_off_delay_in_minutes(std::uint16_t minutes);

// How deep the core sleeps, until the printer is switched off.
enum pwr_wake_type_t : std::uint32_t {
    PWR_WAKE_TYPE_REDUCED = 1,  // the core goes on, so that everything is answered at once
    PWR_WAKE_TYPE_ALL = 2,      // the core stops; no port is off
    PWR_WAKE_TYPE_CHOSEN = 4,   // the core stops; ports that may not wake it are off
};
// Returns -1 for another type.
int pwr_schema_set_wake_type(std::uint32_t type);

// --- for the power manager

void pwr_schema_init();
// Gives each power driver its level.
void pwr_schema_apply();
// Whether the core stops while the printer saves power.
bool pwr_schema_core_stops();
