// scan_area.h: where a region that a client asks for lies for the scanner.
#pragma once

#include "common/scan/settings/scanvar.h"

// Converts a region from the client's coordinates to the sensor's, in hundredths of an inch. The
// client counts from the corner of the glass, or of the sheet in the feeder. What lies beyond the
// sensor is cut off: on the glass at the right and the bottom, in the feeder where x would be
// negative.
//
// In the feeder, a region at x = 0 that is at least 2 inches wide counts as the whole width of the
// sheet, which passes the sensor centred.
//
// Document source and resolution are set already.
scan_rectangle scan_area_for_sensor(const scanvar &settings, scan_rectangle region);
