// Stands in for PCL 5's palettes: entry 0 is white, and all others are black.
#include "interpreter/graphics/page/language_hooks.h"

bool HPreapplyForegroundColor(int)
{
    return false;
}
void HPsetRendAlg() {}
std::uint8_t HPgetPalInk(int index, bool)
{
    return index ? 255 : 0;
}
