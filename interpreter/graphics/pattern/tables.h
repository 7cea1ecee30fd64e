// tables.h: the start and end of all pattern and dither tables.
//
// PCL 5 has user-defined patterns, PCL XL has raster patterns and adjusted dither matrices.
// Downloaded dither matrices serve both, and live as long as either does.
#pragma once

// Create and free the tables that the language of the current state needs. PDI1grafinit() returns
// false, and leaves nothing behind, when memory is lacking.
bool PDI1grafinit();
void PDI1freePatternTables();
