// scaling.h: the way from user units to device space: IP, IR, SC and RO; and IW and AC, which are
// given in those units.
#pragma once

#include "interpreter/languages/hpgl/state.h"

// The matrix that applies `first`, then `second`.
PDImatrix GLconcat(const PDImatrix &first, const PDImatrix &second);
PDImatrix GLinverse(const PDImatrix &m);  // the identity when there is none

inline PDIpoint GLuserToDevice(PDIpoint user)
{
    return matrixTransformPoint(GL2data.Saved_UCTM, user);
}

// Along the axes of the present rotation.
PDIpoint GLplotExtent();  // plotter units
PDIpoint GLframeRatio();  // the frame's size divided by the plot's

// Puts P1 and P2 at the corners of the plot. GLapplyScaling() must follow.
void GLdefaultP1P2();

// Derives the matrices and the clip from the frame, the rotation, P1 and P2, and SC.
void GLapplyScaling();

// Gives the device the corner at which fill patterns start, and their rotation.
void GLapplyAnchorCorner();

// User units become the dots of PCL 5's page, turned by its print direction and the angle.
void GLsetPCLUnitsScaling(int angle);

// Percentages of P2 - P1, in plotter units. Under an isotropic scale, the second takes them of the
// part of that area which the user's window covers.
PDIpoint GLpercentOfP1P2(PDIpoint percent);
PDIpoint GLpercentToPlotter(PDIpoint percent);
