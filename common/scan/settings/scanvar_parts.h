// scanvar_parts.h: for the sources of this folder alone.
#pragma once

#include "common/scan/settings/scanvar.h"

// Halts on what is no scanvar.
void scanvar_check(const scanvar *sv);
// Whether it is on the scan task's stack: that of a running scan or calibration.
bool scanvar_is_stacked(const scanvar *sv);

// Whether there is anything to scan: the sensor is 8.64 inch wide, and no document is longer than
// the feeder's longest.
bool scan_area_is_on_glass(const scan_rectangle &area);
