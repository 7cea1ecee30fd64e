// grey_ramp.h: what a scan's settings make of greys, without scanning any.
#pragma once

#include "common/scan/settings/scanvar.h"

// Whether ink and paper come out different, in each colour. Otherwise pages are blank or black.
bool scanvar_keeps_greys(const scanvar &sv);
