// requests.h: what is asked of the power manager, as its threads see it.
#pragma once

#include <cstdint>

#include "common/system/power/pwr_mgr.h"

// The groups of pages, which are off while input and output alone are on.
constexpr unsigned pwr_page_groups = 5;

// How many groups are to be down now: none, those of pages, or all.
unsigned pwr_wanted_depth();

// Waits until something is asked or reported. Returns false when the time is over.
bool pwr_wait_for_message(std::uint32_t ticks);
// How long input and output must stay on.
std::uint32_t pwr_io_ticks_left();

// The printer goes down. From now on who needs all of it must wait. Returns false when somebody has
// come first.
bool pwr_leave_ready();
// All is on again, and the idle time begins.
void pwr_arrive_ready();
void pwr_set_state(pwr_mgr_state_t state);
// From the first group down to the last one up.
bool pwr_saves_power();

// Ends the wish to save power, until the idle time is over again.
void pwr_stop_saving();

// The idle time is over, or the user wants to save power. The least urgent thread waits for that,
// and has the printer go down as soon as it runs: then nobody else has work left that would stand
// still.
bool pwr_wait_for_idle(std::uint32_t ticks);
void pwr_save_power();

// For the command.
std::uint8_t pwr_sleep_cause();
std::uint64_t pwr_active_jobs();  // a bit for each client
