// pwr_drivers.h: the power drivers, group by group, as the power manager moves them.
#pragma once

#include "common/system/power/pwr_mgr.h"

struct tx_mutex;

constexpr unsigned pwr_groups = 15;  // numbered from 1

void pwr_drivers_init();

// Held while drivers move, and while many modes change together.
tx_mutex &pwr_event_mutex();

// Lowers the drivers of a group to their power-saving levels. False when one refuses; those before
// it are down.
bool pwr_drivers_lower(unsigned group);
// Raises the drivers that are down. With pwr_mgr_power_up_e, also those that were raised only
// temporarily.
void pwr_drivers_raise(unsigned group, pwr_mgr_command_t command);
// Whether all drivers of the group have reported their change as done.
bool pwr_drivers_followed(unsigned group);
// The driver with this id has reported that it is up, or down.
void pwr_drivers_note_report(int driver, bool powered);

// Lists them with cmd_printf().
void pwr_drivers_print();
