// plot.h: moves the pen, which builds the device's path.
//
// The path grows over many commands, so that its corners are joined. It is painted when a setting
// changes (GLstrokePath() in lines.h), or when it has become long. It always ends at the pen.
#pragma once

#include "interpreter/languages/hpgl/state.h"

PDIpoint GLpenPosition();  // in device space
PDIpoint GLpenPositionUser();

// A pair of coordinates in device space. Relative ones count from the pen.
PDIpoint GLdevicePoint(PDIpoint user, GLplottingMode mode);

// A move and a line, whether the pen is up or down.
void GLmoveToDevice(PDIpoint to);
void GLlineToDevice(PDIpoint to);

// Joins the ends of the figure. Only a polygon gets an edge for that, if they lie apart.
void GLcloseSubpath();

// A move that also sets the carriage-return point of labels.
void GLplacePen(PDIpoint device);

// By the state of the pen: a line; else a move, or in a polygon an edge that only bounds its fill.
void GLplotSegment(PDIpoint user);

// What PA and PR do with a pair of coordinates: the same, and the symbol of symbol mode.
void GLplotTo(PDIpoint user, GLplottingMode mode);

// Lifting the pen closes a figure that has come back to its start.
void GLsetPen(bool down);
