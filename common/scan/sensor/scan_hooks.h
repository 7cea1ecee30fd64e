// scan_hooks.h: the places where a product may add steps of its own to the scanner's life. This one
// has none.
#pragma once

#include "common/scan/support/scan_errors.h"

// At the start of the scan task. An error leaves the scanner out of service.
SCANERR scan_hook_init();
// When the scanner wakes up and goes to sleep. The results are ignored.
SCANERR scan_hook_power_up();
SCANERR scan_hook_power_save();
// For a halt of the system. Nothing calls it: lines and motors then stop in any case.
SCANERR scan_hook_halt_check();
// Before and after a scan.
void scan_hook_scanning(bool begins);
