// fill.h: paints the inside of the current path with the current fill, within the clip.
#pragma once

#include "interpreter/graphics/device/result.h"

struct PDIstate;

// Around each job: all that the fill engine keeps. A failed start leaves nothing behind.
PDIresult fill_prolog(PDIstate *state);
void fill_epilog(PDIstate *state);

// These empty the path, unless they fail.
PDIresult PDIfillNonZero(PDIstate *state);
PDIresult PDIfillEvenOdd(PDIstate *state);
