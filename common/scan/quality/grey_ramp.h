// grey_ramp.h: what a scan's settings make of greys, without scanning any.
#pragma once

#include "common/scan/settings/scanvar.h"

// Whether greys from ink to paper come out rising, in each colour. Otherwise pages are blank,
// black, or without tones.
bool scanvar_keeps_greys(const scanvar &sv);
