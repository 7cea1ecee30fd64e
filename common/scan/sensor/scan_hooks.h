// scan_hooks.h: the places where a product may add steps of its own to the scanner's life. This one
// has none.
#pragma once

#include "common/scan/support/scan_errors.h"

SCANERR scan_hook_init();
SCANERR scan_hook_power_up();
SCANERR scan_hook_power_save();
// Before the command queue stops with the system. An error keeps it running.
SCANERR scan_hook_halt_check();
// Before and after a scan.
void scan_hook_scanning(bool begins);
