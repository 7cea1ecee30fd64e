// Stands in for PCL 5's palettes: entry 0 is white, and all others are black.
#include "interpreter/graphics/page/language_hooks.h"
#include "interpreter/languages/pcl5/raster/raster.h"

bool HPreapplyForegroundColor(int)
{
    return false;
}
void HPsetRendAlg() {}
std::uint8_t HPgetPalInk(int index, bool)
{
    return index ? 255 : 0;
}

const HPcommandTable HPrasterCommands;
bool HPrasterActive()
{
    return false;
}
void HPrasterEnd() {}
void HPrasterUpdateCursor() {}
void HPrasterSuppress() {}
bool HPcolorProlog()
{
    return true;
}
void HPcolorEpilog() {}
void HPcolorReset() {}
void HPsavePaletteEnv(int) {}
void HPrestorePaletteEnv(int) {}
void HPsetOverlayPalette() {}
