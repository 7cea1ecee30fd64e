// hatch.h: fills the current path with parallel lines, which are stroked like any others.
#pragma once

#include "interpreter/graphics/device/matrix.h"
#include "interpreter/graphics/fill/fill.h"

struct PDIhatching {
    float spacing;     // in user space; one line passes through gsGetAnchor()
    float angle = 0;   // degrees, counter-clockwise from the x axis of user space
    int rotation = 0;  // of HP-GL/2's coordinate system, in degrees
    NFfillRule rule;
    const PDImatrix *penMatrix = nullptr;  // the CTM for the strokes; null for the current one
};

// Keeps clip, CTM and line attributes, and empties the path unless it fails: PDI_LIMCHEK without
// memory, and for a shape of more than 32767 pixels along or across the lines.
PDIresult PDIhatch(PDIstate *state, const PDIhatching &hatching);
