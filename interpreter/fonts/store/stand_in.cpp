// Stands in for the font store: there are no fonts, and nothing is underlined.
#include "interpreter/graphics/page/font_hooks.h"

bool fntSocketOpen(STnode *)
{
    return true;
}
void fntSocketClose(STnode *) {}
void fntSocketSave(STnode *) {}
void fntSocketRestore(STnode *) {}
bool PDI1startFonts()
{
    return true;
}
void PDI1endFonts() {}
void PDI1resetFonts() {}
void PDI1rescaleFonts(PDIipoint) {}
void PDI1reactivateFont() {}
void PDI1spacingUpdate() {}
void PDI1refreshTextFill() {}
void PDI1flushUnderline() {}
void PDI1flushUnderlineForMove(bool) {}
