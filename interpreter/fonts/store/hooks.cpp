// What the fonts do when the page environment starts, is reset and ends.
//
// The scaler keeps nothing for its callers, and PCL 5 and PCL XL each have a font table of their
// own. So a node has no font state to save while it yields, beyond what is in PDI1.
#include "interpreter/fonts/pclxl/xl_fonts.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/font_hooks.h"

namespace {

bool runs_pcl5()
{
    return pPDIstate->interpreter == PDI_PCL;
}

}  // namespace

bool PDI1startFonts()
{
    if (!PDI1fontResourcesAcquire()) {
        DBGwarn(DBGPDI1, "PDI1init: PDI1installrips failed\n");
        return false;
    }
    if (runs_pcl5() ? PDI1fontinit() > 0 : XLfontinit())
        return true;
    DBGwarn(DBGPDI1, "PDI1init: %s failed\n", runs_pcl5() ? "PDI1fontinit" : "XLfontinit");
    PDI1fontResourcesRelease();
    return false;
}

void PDI1endFonts()
{
    if (runs_pcl5())
        PDIfdelder();
    else
        XLfontterm();
    PDI1fontResourcesRelease();
}

void PDI1resetFonts()
{
    PDI1resetTextState();
    if (!runs_pcl5() || !PDIfontsReady())
        return;
    PDI1resetSymbolSet();
    PDIfselect(DEFAULT_FONT);
}

void PDI1rescaleFonts()
{
    if (!runs_pcl5())
        return;
    PDIsfdelallunused();
    PDI1reactivateFont();
}
