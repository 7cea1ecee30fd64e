// polygon.h: polygon mode, in which plotting collects closed figures to be filled and edged later.
//
// The figures are built as the device's path. PM 2 copies that into the polygon buffer, which keeps
// them until the next polygon. Rectangles and wedges go through the buffer too.
#pragma once

#include "interpreter/graphics/device/matrix.h"

enum GLpolygonState : int {
    GL_POLYGON,        // a figure is open
    GL_POLYGON_FIRST,  // the next point begins a figure
    GL_NOT_POLYGON,
};

extern GLpolygonState GLpolygonMode;

// These do nothing outside polygon mode.
void GLpolygonCloseFigure();  // PM 1
void GLpolygonResume();       // begins a figure at the pen, unless one is open
void GLpolygonClose();        // PM 2: the pen is as it was before the polygon

// Moves the pen there, and begins a figure. Also enters polygon mode.
void GLpolygonBeginFigure(PDIpoint device);

// Leaves polygon mode, and frees the buffer.
void GLpolygonAbort();

// Moves the points of the buffer, in device space.
void GLpolygonTransform(const PDImatrix &m);
