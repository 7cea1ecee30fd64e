// anchor.h: where fill patterns start, and which way they are turned.
#pragma once

#include "interpreter/graphics/device/geometry.h"

struct PDIstate;

// Both count from the logical page.
void PDIbrotate(PDIrotation r);  // of cross-hatch patterns
void PDIurotate(PDIrotation r);  // of user-defined patterns

void PDIanchorcorner(PDIipoint device);
PDIpoint gsGetAnchor(const PDIstate *state);  // hatch lines pass through it too

// From PCL's pattern reference point, in piu. A coordinate that equals one of the `pageExtent`
// moves one unit on. With `adjust`, the anchor moves two dots in a direction that depends on the
// orientation and the print direction.
void PDI1setPatternAnchor(PDIipoint reference, PDIipoint pageExtent, int orientation,
                          PDIrotation printDirection, bool adjust);
