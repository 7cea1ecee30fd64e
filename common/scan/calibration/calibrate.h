// calibrate.h: measures the image sensor, and sets its light, gains and shading by it.
#pragma once

#include <cstdint>

#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_errors.h"

// Runs on the scan task, with a calibration's scanvar on top of its stack (scanvar_push()). The
// analog part finds light, gains and offsets; the shading part the correction of each pixel.
// Results that aren't stale yet are kept, unless `force` is set. `sensor_bitmask` is 1: the product
// has one sensor.
SCANERR calibrate(std::uint32_t sensor_bitmask, std::uint32_t dpi, scan_cmode cmode, bool force,
                  bool do_analog, bool do_shading);
