// fast_fill.h: a scan converter for small characters, which keeps thin strokes from vanishing.
#pragma once

#include "interpreter/graphics/device/result.h"

struct PDIstate;

// Fills the current path by the non-zero rule, and keeps it. With any result but PDI_OK the general
// engine must take over: the outline is malformed or not wholly inside the clip, or memory is
// short.
PDIresult ffFillPath(PDIstate *state);
