// grey_ramp.h: what a scan's settings make of greys, without scanning any.
#pragma once

#include "common/scan/settings/scanvar.h"

// Whether paper comes out light and ink clearly darker, in each colour. Otherwise pages are blank
// or black. Scans for hosts may also be negatives. The scanvar must have its calibration targets,
// and pass scanvar_is_fit().
bool scanvar_keeps_greys(const scanvar &sv);
