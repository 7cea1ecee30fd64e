#include "interpreter/languages/pcl5/logical_page.h"

#include <algorithm>
#include <utility>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/raster_hooks.h"
#include "interpreter/languages/node/language_node.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/macros.h"
#include "interpreter/languages/pcl5/patterns.h"
#include "interpreter/languages/pcl5/plotting.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pcl5/vertical_format.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"

int lastHomeRow_piu;

namespace {

// Width and length in the frame of the print direction, as the last positions on the page.
PDIipoint page_size()
{
    PDIipoint size = PDI1getPageExtent() - PDIipoint{printer.unitX_piu, printer.unitY_piu};
    if (parse.pageLengthOverride >= 0)
        size.y = parse.pageLengthOverride;
    return PDIturnSize(size, printer.printDir);
}

}  // namespace

void HPClearHorizontalMargins()
{
    printer.leftMargin_piu = 0;
    printer.rightMargin_piu = printer.pageWidth_piu;
    HPSetRightLimit();
}

void HPDefaultMargins()
{
    HPClearHorizontalMargins();
    printer.topMargin_piu = DEFAULT_MARGIN_PIU;
    printer.textBottom_piu = printer.pageLength_piu - DEFAULT_MARGIN_PIU;
}

void HPInitLogicalPage(int lengthOverride, bool setDuplex)
{
    // The default margins go with the paper's length, whatever length the page then gets.
    parse.pageLengthOverride = HP_LENGTH_OF_PAPER;
    PDIipoint size = page_size();
    if (!PDIRhasContext(pPDIstate))
        PDI1setupPageContext();
    if (setDuplex && PDI1page.currentPaper.simplexOnly)
        PDIsetduplex(PDI_SIMPLEX);
    else if (setDuplex)
        PDLsetDefaultDuplex();

    printer.pageWidth_piu = size.x;
    printer.pageLength_piu = size.y;
    HPDefaultMargins();
    parse.pageLengthOverride = lengthOverride;
    if (lengthOverride >= 0)
        printer.pageLength_piu = lengthOverride;

    HPSetX(printer.leftMargin_piu);
    HPHomeRow();
    lastHomeRow_piu = cursorY_piu;
    HPDefaultPictureFrame();
    HPFreeVFCTable();
}

void HPSetupLogicalPage(bool resetMargins)
{
    PDIipoint size = page_size();
    int old_width = std::exchange(printer.pageWidth_piu, size.x);
    int old_length = std::exchange(printer.pageLength_piu, size.y);
    if (size.x != old_width && (resetMargins || printer.rightMargin_piu == old_width))
        printer.rightMargin_piu = size.x;
    if (size.y != old_length &&
        (resetMargins || printer.textBottom_piu == old_length - DEFAULT_MARGIN_PIU))
        printer.textBottom_piu = size.y - DEFAULT_MARGIN_PIU;
    HPApplyPatternAnchor();
    HPApplyPatternRotation();
}

void HPTouchPage()
{
    if (pageState == PAGE_MARKED)
        return;
    pageState = PAGE_SET_UP;
    HPSetupLogicalPage();
}

void HPMarkPage()
{
    HPTouchPage();
    pageState = PAGE_MARKED;
}

void HPSetPaperSize(int paperCode)
{
    PCL_TRACE(SETTINGS, "HPSetPaperSize to %s (%d)\n",
              OMEnumName(OMPAPERSIZE, OMPRINTER, paperCode), paperCode);
    // Both sides of a sheet have the same size.
    if (PDI1global.duplexBackSide)
        PDIformfeed();
    PDIsetpaper(paperCode);
    if (PDIgetPaperInfo(paperCode, PDI1res).simplexOnly)
        PDIsetduplex(PDI_SIMPLEX);
}

void HPSetPaperSource(int sourceCode)
{
    PCL_TRACE(SETTINGS, "HPSetPaperSource to %s (%d)\n",
              OMEnumName(OMPAPERSRC, OMSYSTEM, sourceCode), sourceCode);
    gsSetPaperSource(pPDIstate, sourceCode);
}

void HPSetOrientation(int orientation)
{
    if (PDI1settingsLocked())
        return;
    if (HPEndPage())
        pageState = PAGE_SET_UP;
    printer.vmi_piu = OMGetCurrentInt(OMVMI, OMHPPCL4);
    printer.orientation = orientation;
    printer.printDir = 0;
    printer.patternRefX_piu = printer.patternRefY_piu = 0;
    printer.hmi_piu = HMI_OF_FONT;
    PDIorient(orientation);
    PDItrotate(RotNone);
    PDIspacingmode(PDI_PROPORTIONAL);
    HPApplyRasterRotation();
    HPApplyPatternRotation();
    HPDisableOverlay();
    HPInitLogicalPage(HP_LENGTH_OF_PAPER, false);
}

void HPSetPrintDirection(int newDir)
{
    DBGassert(newDir >= 0 && newDir < 4);
    if (newDir == printer.printDir)
        return;
    // In sideways text, the right margin lies one unit further.
    if (PDIisSideways(printer.printDir))
        printer.rightMargin_piu -= printer.unitX_piu;
    HPRotateMargins(printer.printDir, newDir);
    if (PDIisSideways(newDir))
        printer.rightMargin_piu += printer.unitX_piu;
    printer.printDir = newDir;
    cursorY_piu = HPGetY();
    HPSetRightLimit(HPGetX() > printer.rightMargin_piu);

    PDItrotate(PDIturns(-newDir));
    HPReinstallFont();
    HPApplyRasterRotation();
    HPApplyPatternRotation();
    HPApplyPatternAnchor();
}

void HPRotateMargins(int oldDir, int newDir)
{
    PDIgclose();
    for (int turns = PDIturns(newDir - oldDir); turns > 0; --turns) {
        const HPprinter old = printer;
        printer.topMargin_piu = old.leftMargin_piu;
        printer.textBottom_piu = old.rightMargin_piu;
        printer.leftMargin_piu = old.pageLength_piu - old.textBottom_piu;
        printer.rightMargin_piu = old.pageLength_piu - old.topMargin_piu;
        printer.patternRefX_piu = old.pageLength_piu - old.patternRefY_piu;
        printer.patternRefY_piu = old.patternRefX_piu;
        std::swap(printer.pageWidth_piu, printer.pageLength_piu);
    }
    HPSetRightLimit();
}

PDIipoint HPToPageFrame(PDIipoint point)
{
    switch (printer.printDir) {
    case 1:
        return {point.y, printer.pageWidth_piu - point.x};
    case 2:
        return {printer.pageWidth_piu - point.x, printer.pageLength_piu - point.y};
    case 3:
        return {printer.pageLength_piu - point.y, point.x};
    default:
        return point;
    }
}

void HPSetUnits(PDIipoint unitsPerInch)
{
    PDI1setUnits(unitsPerInch);
    printer.unitsPerInchX = PDI1.unitsPerInch.x;
    printer.unitsPerInchY = PDI1.unitsPerInch.y;
    printer.unitX_piu = std::max(PDI1global.unit.x, 1);
    printer.unitY_piu = std::max(PDI1global.unit.y, 1);
}

void HPDefaultUnits()
{
    HPSetUnits({300, 300});
}

bool HPRasterRotated()
{
    return options.rasterPhysical && PDIisSideways(printer.orientation + printer.printDir);
}

void HPApplyRasterRotation()
{
    int quarter_turns = HPRasterRotated() ? 1 : 0;
    PDIgrotate(PDIturns(quarter_turns - printer.printDir));
}
