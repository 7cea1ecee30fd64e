// tables.h: the start and end of all pattern, tile and dither tables.
//
// PCL 5 has user-defined patterns, PCL XL has raster patterns, adjusted dither matrices and rotated
// tiles. Downloaded dither matrices and the tile store serve both, and live as long as either does.
#pragma once

// For the language of the current state. False, with nothing left behind, when memory is lacking.
bool PDI1grafinit();
void PDI1freePatternTables();
