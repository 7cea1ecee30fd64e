// raster_hooks.h: what the page environment asks of raster graphics, which define these.
#pragma once

struct PDIstate;

bool PDI1initrasta();  // false without memory
void PDI1freerasta();

// Draws the rows that are still collected; nothing when there are none.
void PDIgclose();

// Forgets the thresholds of images: those that the state holds, and PCL 5's cache of them.
void PDI1releaseImageThresholds(PDIstate *state);
