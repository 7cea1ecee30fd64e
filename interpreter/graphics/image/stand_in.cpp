// Stands in for raster graphics: none are ever open.
#include "interpreter/graphics/page/raster_hooks.h"

bool PDI1initrasta()
{
    return true;
}
void PDI1freerasta() {}
void PDIgclose() {}
void PDI1releaseImageThresholds(PDIstate *) {}
