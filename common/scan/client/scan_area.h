// scan_area.h: where a region that a client asks for lies for the scanner.
#pragma once

#include "common/scan/settings/scanvar.h"

// Moves a region from the corner of the glass, or of a centred sheet, to what the sensor sees of
// it. In hundredths of an inch. Document source and resolution are set already.
scan_rectangle scan_area_for_sensor(const scanvar &settings, scan_rectangle region);
