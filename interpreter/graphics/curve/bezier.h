// bezier.h: turns a cubic Bézier curve into the points of a polyline.
#pragma once

#include "interpreter/graphics/device/geometry.h"

struct bezierOperation {
    float flatness;    // how far the curve may lie from the polyline, along x or y
    bool wantsNormal;  // else every normal is (0, 0)

    // Gets the end of each piece and the tangent there, turned by a quarter turn and of any length.
    // A result other than 0 ends the flattening.
    int (*emit)(void *context, PDIpoint point, PDIpoint normal);
    void *context;
};

// Emits 1 to 1024 points, without p0 and ending with p3. Returns the last result of `emit`. `depth`
// is for the function's own recursion.
int bezierFlatten(const bezierOperation &operation, PDIpoint p0, PDIpoint p1, PDIpoint p2,
                  PDIpoint p3, int depth = 0);
