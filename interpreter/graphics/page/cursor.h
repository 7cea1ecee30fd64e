// cursor.h: PCL's cursor, its units, and the way from the logical page to device space.
//
// Positions are in piu (1/7200 inch) on the logical page unless the name says dots.
#pragma once

#include "interpreter/graphics/page/page_state.h"

// Along the axes of the logical page, rounded to the nearest.
PDIipoint PDI1piuToDots(PDIipoint piu);
PDIipoint PDI1dotsToPiu(PDIipoint dots);

// Dots of the logical page to device space. A turn maps dots to dots: where it reverses an axis, 0
// becomes the last dot, not the edge behind it.
PDIipoint PDI1rotatePoint(PDIipoint dots);
PDIpoint PDI1rotatePointF(PDIpoint dots);
PDIrotation PDI1inverseRotation();  // from device space to the logical page

// A position to device space, and back.
PDIpoint PDIwindow(PDIipoint piu);
PDIipoint PDIunwind(PDIipoint device);

// These set the cursor and leave a run of underlining open.
void PDI1setCursorX(int x);
void PDI1setCursorY(int y);
void PDIsetrelx(int dx);
void PDIsetrely(int dy);

// These end it first.
void PDIsetabsx(int x);
void PDIsetabsy(int y);
void PDIrelmove(int distance);  // in the print direction
void PDI1dmoveto(PDIipoint device);

int PDI1getCursorX();
int PDI1getCursorY();
PDIipoint PDI1getPageOrigin();  // the logical page's corner in the page bitmap, in dots

void PDI1setUnits(PDIipoint unitsPerInch);
void PDI1setCursorSnap(bool on);  // round positions to whole units, unless the spacing is fixed

void PDIgrotate(PDIrotation rotation);  // turns raster graphics against the logical page
