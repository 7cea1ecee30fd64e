// raster_hooks.h: what the page environment asks of PCL 5's raster graphics, which define these.
#pragma once

// Draws the rows that are still held, when rows follow the cursor. Any other image stays open.
void PDIgclose();

// Drops the open image and all that it holds.
void PDI1freerasta();
