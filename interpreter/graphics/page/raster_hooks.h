// raster_hooks.h: what the page environment asks of PCL 5's raster graphics, which define these.
#pragma once

// The cursor jumps, or something else is about to be drawn. Draws the rows that are still held, if
// each row starts at the cursor (PDI1rasterFormat::followsCursor). Any other image stays open.
void PDIgclose();

// Drops the open image and all that it holds.
void PDI1freerasta();
