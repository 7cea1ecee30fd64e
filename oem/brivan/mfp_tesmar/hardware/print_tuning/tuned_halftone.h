// tuned_halftone.h: what the command "thcfg" may change beside the settings themselves.
#pragma once

#include "common/devices/config/th_halftone_config.h"

// The first input table, th_levels entries.
std::uint16_t *th_halftone_in_lut(th_halftone_t halftone);
