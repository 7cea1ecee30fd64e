// arc.h: appends circular arcs to the current path, as Bézier curves of at most a quarter turn.
//
// Everything is in user space, so an ellipse is an arc under a scaled CTM. Angles are degrees from
// the x axis towards the y axis. A failure leaves the path as it was: PDI_OVERFLOW for a value that
// isn't finite or a sweep of more than 100 turns, PDI_LIMCHEK without memory.
#pragma once

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/device/result.h"

struct PDIstate;

// A line leads from the current point to the start of the arc; an empty path begins there.
// pathArc() runs towards greater angles, pathArcN() towards smaller ones.
PDIresult pathArc(PDIstate *state, PDIpoint center, float radius, float from, float to);
PDIresult pathArcN(PDIstate *state, PDIpoint center, float radius, float from, float to);

// Where an arc touches the two lines of the corner that it rounds.
struct pathTangents {
    PDIpoint first, second;
};

// Rounds the corner between the line from the current point to `corner` and the line from there
// towards `to`, and ends where the arc meets the second. Also PDI_NOCURPT and PDI_SINGULAR.
PDIresult pathArcTo(PDIstate *state, PDIpoint corner, PDIpoint to, float radius,
                    pathTangents &tangents);
