// Stands in for raster graphics.
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/raster/raster_graphics.h"

const HPcommandTable HPrasterCommands;
bool HPrasterActive()
{
    return false;
}
void HPrasterEnd() {}
void HPrasterUpdateCursor() {}
void HPrasterSuppress() {}
void HPrasterReset() {}
