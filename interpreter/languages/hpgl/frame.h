// frame.h: the picture frame that PCL 5 gives HP-GL/2, and the window (IW) within it.
#pragma once

#include "interpreter/graphics/device/geometry.h"

// At each entry: takes the frame from GLlink, which PCL 5 has filled in, and sets up matrices, clip
// and pen. True when it has changed, or with `reset`. That drops the window and sends the pen to
// the origin, unless there is a window and only the registration has changed.
bool GLfollowFrame(bool reset);

// Clips to the frame, to the logical page, and to the window if there is one.
void GLsetSoftClip();

// Take PCL 5's cursor from GLlink, and put it back there. It is in device space here.
PDIpoint GLcursorToDevice();
void GLhandOverCursor(PDIpoint device);
