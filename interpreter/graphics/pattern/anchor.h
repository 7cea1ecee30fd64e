// anchor.h: where fill patterns start, and which way they are turned.
#pragma once

#include "interpreter/graphics/device/geometry.h"

struct PDIstate;

// How patterns are turned on the logical page.
void PDIbrotate(PDIrotation r);  // cross-hatch patterns, clockwise
void PDIurotate(PDIrotation r);  // user-defined patterns, counter-clockwise

// Sets the corner that patterns start from, in device space.
void PDIanchorcorner(PDIipoint device);
PDIpoint gsGetAnchor(const PDIstate *state);  // hatch lines pass through it too

// Sets the anchor from PCL's pattern reference point, in piu. A coordinate that equals the width or
// the length of the page counts as one PCL unit more. `patternFixed`: patterns don't turn with the
// print direction. The anchor then moves by two dots along none, one or both of the axes, depending
// on the orientation (see PDI1.orientation) and the print direction.
void PDI1setPatternAnchor(PDIipoint reference, PDIipoint pageExtent, int orientation,
                          PDIrotation printDirection, bool patternFixed);
