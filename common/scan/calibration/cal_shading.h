// cal_shading.h: the second half of a calibration: measures each pixel's white and black, and
// computes the shading table from them.
#pragma once

#include "common/scan/calibration/cal_cache.h"
#include "common/scan/calibration/cal_case.h"

// Fills the entry's table, with the light, gains and offsets of the case. The carriage moves over
// the white strip.
cal_error cal_calc_digital_correction(calibration_case &cal, cal_cache_entry &entry);
