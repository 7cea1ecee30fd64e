// scanmech_null.h: a mechanism without motors. It moves nothing and is always ready, so that scans
// of test pictures, and passes of the sensor at a fixed place, need no scanner.
//
// It takes the targets SCAN_TARGET_CAL and SCAN_TARGET_SCAN alone.
#pragma once

struct scan_mech;

// Fills the table and registers it.
void smech_null_init(scan_mech &mech);
