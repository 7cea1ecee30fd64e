// raster_hooks.h: what the page environment asks of raster graphics, which define these.
#pragma once

// Draws the rows that are still collected; nothing when there are none.
void PDIgclose();

// Drops them, and all that an open image holds.
void PDI1freerasta();
