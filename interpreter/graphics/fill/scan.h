// scan.h: turns a path into pixels within the state's clip, and draws them.
#pragma once

#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/fill/polygon.h"

// Without a clip state these paint nothing. The clip becomes pixels by the same placement as the
// path, or by `rounding`. The box of pixels includes its ends.
NFresult NFfillPath(PDIstate *state, NFpath path, NFfillRule rule, PDIpixelPlacement placement);
NFresult NFfillPixels(PDIstate *state, const PDIibox &pixels, const PPRounding &rounding);

// The pixels that a box covers, with both ends included.
PDIibox NFpixelsOfBox(const PDIbox &box, const PPRounding &rounding);
