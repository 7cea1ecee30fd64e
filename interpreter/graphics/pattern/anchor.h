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

// Sets the anchor from PCL's pattern reference point, in piu. A coordinate that equals one of the
// `pageExtent` moves one PCL unit on. With `adjust`, the anchor moves by two dots along none, one
// or both of the axes, as the orientation (see PDI1.orientation) and the print direction say.
void PDI1setPatternAnchor(PDIipoint reference, PDIipoint pageExtent, int orientation,
                          PDIrotation printDirection, bool adjust);
