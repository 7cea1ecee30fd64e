// fills.h: what areas (FT) and lines (SV) are painted with, and the job's own patterns (RF).
#pragma once

#include "interpreter/graphics/fill/fill.h"
#include "interpreter/languages/hpgl/state.h"

// Makes it the device's fill, in the colour of the pen. Hatching counts as solid. False when it
// would paint nothing, being white and transparent.
bool GLselectPaint(const GLpaint &paint, int pen);

// Fills the device's path by the fill type. What is left of the path is undefined.
void GLfillPath(int pen, NFfillRule rule);

GLhatching *GLselectedHatching();  // null for the other fill types

void GLfillTypeDefaults();
void GLfreeRasterFills();  // deletes what RF has defined
