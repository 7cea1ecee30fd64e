// pwr_drivers.h: the power drivers, group by group, as the power manager moves them.
#pragma once

#include "common/system/power/pwr_mgr.h"

struct tx_mutex;

constexpr unsigned pwr_groups = 15;

void pwr_drivers_init();

// Held while drivers move, and while many modes change together.
tx_mutex &pwr_event_mutex();

// Has the drivers of a group take their levels for saving power. False when one refuses; those
// before it have gone down.
bool pwr_drivers_lower(unsigned group);
// Brings up those that are down, and with pwr_mgr_power_up_e also those that came up for a moment.
void pwr_drivers_raise(unsigned group, pwr_mgr_command_t command);
// Whether all have said that their blocks followed.
bool pwr_drivers_followed(unsigned group);
void pwr_drivers_note_report(int driver, bool powered);

// Lists them with cmd_printf().
void pwr_drivers_print();
