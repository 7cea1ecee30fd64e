// boot_check.h: the mechanism's start: finds home, the mark and a sheet that was left in the
// feeder, and calibrates.
#pragma once

#include "common/scan/support/scan_errors.h"

// After a failure the hardware error says what is broken (scan_hw_error.h). A jammed sheet is none:
// the user is told to take it out.
SCANERR smech_brivan_selftest();
