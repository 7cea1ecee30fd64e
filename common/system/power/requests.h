// requests.h: the pending requests, as the power manager's threads see them.
#pragma once

#include <cstdint>

#include "common/system/power/pwr_mgr.h"

// Groups 1 to 5 belong to the panel and to pages. They stay off during an I/O-only wake-up.
constexpr unsigned pwr_page_groups = 5;

// How many groups are to be down now: none, those of pages, or all.
unsigned pwr_wanted_depth();

// Waits until something is asked or reported. Returns false when the time is over.
bool pwr_wait_for_message(std::uint32_t ticks);
// How long input and output must stay on.
std::uint32_t pwr_io_ticks_left();

// Starts the power-down. Clients that need full power must wait from now on. Returns false when a
// client became active first.
bool pwr_leave_ready();
// Everything has power again: restarts the idle time.
void pwr_arrive_ready();
void pwr_set_state(pwr_mgr_state_t state);
// True from the moment the first group goes down until all groups are up again.
bool pwr_saves_power();

// Withdraws the request to save power, until the idle time has passed again.
void pwr_stop_saving();

// Waits until the idle time has passed or the user asks to save power. The lowest-priority thread
// calls this and starts the power-down, so no other thread has work left that would be frozen.
// Returns false when the time is over.
bool pwr_wait_for_idle(std::uint32_t ticks);
// Has the manager start the power-down, unless pwr_stop_saving() was called in between.
void pwr_save_power();

// For the command.
std::uint8_t pwr_sleep_cause();
std::uint64_t pwr_active_clients();  // a bit for each client
