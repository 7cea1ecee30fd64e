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
PDIpoint GLframeRatio();  // the size of the frame by that of the plot

void GLsetP1P2(PDIpoint one, PDIpoint two);

// Derives the matrices and the clip from the frame, the rotation, P1 and P2, and SC.
void GLapplyScaling();

// Gives the device the corner at which fill patterns start, and their rotation.
void GLapplyAnchorCorner();

// User units become the dots of PCL 5's page, turned by its print direction and the angle.
void GLsetPCLUnitsScaling(int angle);

// Percentages of P2 - P1, in plotter units. The second leaves out what an isotropic scale doesn't
// use of that.
PDIpoint GLpercentOfP1P2(PDIpoint percent);
PDIpoint GLpercentToPlotter(PDIpoint percent);
