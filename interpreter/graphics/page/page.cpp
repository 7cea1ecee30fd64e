#include "interpreter/graphics/page/page.h"

#include <utility>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/raster_hooks.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/tables.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/memory_space.h"

PDI1state PDI1;
PDI1pageState PDI1page;
PDI1globalState PDI1global;
PDIipoint PDI1res;

namespace {

constexpr std::uint32_t least_free_bytes = 100000;  // for a job to start with

bool runs_pcl5()
{
    return pPDIstate->interpreter == PDI_PCL;
}

bool enough_memory_after(const char *step)
{
    bitfieldStats stats;
    int error = bitfieldChkstats(&stats);
    DBGassert(!error);
    if (stats.free < least_free_bytes)
        DBGwarn(DBGPDI1, "PCL only has %d bytes free memory after %s\n", stats.free, step);
    return stats.free >= least_free_bytes;
}

bool start_patterns()
{
    PMreportFree(DBGMEM_LANGUAGES, "PDI1init after the fonts");
    if (!PDI1grafinit()) {
        DBGwarn(DBGPDI1, "PDI1init: PDI1grafinit failed\n");
        return false;
    }
    PMreportFree(DBGMEM_LANGUAGES, "PDI1init after PDI1grafinit");
    if (enough_memory_after("initialization"))
        return true;
    PDI1freePatternTables();
    return false;
}

bool start_fonts_and_patterns()
{
    if (!PDI1startFonts())
        return false;
    if (start_patterns())
        return true;
    PDI1endFonts();
    return false;
}

void install_paper_of_state()
{
    PDI1setLogicalPage(PDIgetPaperInfo(PDIRgetpapercode(pPDIstate), PDI1res));
}

PDIrotation portrait_rotation()
{
    return PDI1page.LongScanPaper ? RotRight : RotNone;
}

// Turns are clockwise, orientations count counter-clockwise.
PDIrotation page_rotation(bool back_side)
{
    bool tumbled = back_side && PDI1page.duplex == PDI_DUPLEX_SHORT_BIND;
    return PDIturns(portrait_rotation() - PDI1.orientation + (tumbled ? Rot180 : RotNone));
}

}  // namespace

bool PDI1init(int paperCode, PDIipoint resolution)
{
    DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "PDI1init(%d, %d, %d)\n", paperCode, resolution.x,
             resolution.y);
    PDI1 = {};
    PDI1page = {.copies = 1};
    PDI1global = {};
    gsSetPaperSize(pPDIstate, paperCode);
    gsSetBin(pPDIstate, 0);
    PDI1res = resolution;
    pPDIstate->contextCreated = PDI1contextOpened;
    PMreportFree(DBGMEM_LANGUAGES, "PDI1init");

    if (!start_fonts_and_patterns())
        return false;
    PDIpaperRecord paper = PDIgetPaperInfo(paperCode, PDI1res);
    DBGassertFor(DBGPDI1, paper.size.x != 0);
    PDI1setLogicalPage(paper);
    return true;
}

void PDI1quit()
{
    DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "PDI1quit()\n");
    DLabortpage();
    PDI1flushPage(PDI1_FRONT);
    PDI1endFonts();
    PDI1freePatternTables();
    PDI1freerasta();
}

bool PDI1reinit(PDIipoint resolution)
{
    DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "PDI1reinit(%d, %d)\n", resolution.x, resolution.y);
    PDIsetduplex(PDI1page.duplex);
    if (PDIipoint old = PDI1res; old != resolution) {
        DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "PDI1reinit: resolution was %dx%d\n", old.x, old.y);
        PDI1res = resolution;
        PDI1rescaleFonts();
    }
    return enough_memory_after("band pool reallocation");
}

void PDI1reset(bool abort)
{
    if (PDI1settingsLocked()) {
        PDI1 = {.orientation = PDI1.orientation};
    } else {
        if (abort)
            DLabortpage();
        else
            PDI1flushPage(PDI1_FRONT);
        PDI1 = {};
    }
    PDI1takeRenderModel();
    PDI1setcolorQuiet(nullptr);
    PDIsetBrushChanged();
    PDI1sendPaintModes();
    ctmInit(pPDIstate);

    PDI1resetFonts();
    PDI1setUnits(PDI1.unitsPerInch);
    PDI1setCursorX(0);
    PDI1setCursorY(0);
    install_paper_of_state();
    if (runs_pcl5())
        PDIurotate(RotNone);
    PDIanchorcorner({});
}

void PDI1setLogicalPage(const PDIpaperRecord &paper)
{
    PDI1page.currentPaper = paper;
    PDI1page.LongScanPaper =
        paper.printable.x / paper.resolution.x > paper.printable.y / paper.resolution.y;
    DBGassertFor(DBGPDI1, !paper.envelope || !PDI1page.LongScanPaper);

    bool back_side = !paper.envelope && PDI1page.duplex != PDI_SIMPLEX && PDI1global.duplexBackSide;
    PDI1page.rotation = page_rotation(back_side);

    bool landscape = PDIisSideways(PDI1.orientation);
    PDIipoint size = landscape ? paper.landscape : paper.portrait;
    PDIipoint origin =
        (landscape ? paper.landscapeOffset : paper.portraitOffset) - paper.printableOrigin;
    PDIipoint shift{back_side ? -PDI1.offset.x : PDI1.offset.x, PDI1.offset.y};
    if (PDI1page.LongScanPaper) {
        PDI1page.size = {size.y, size.x};
        PDI1page.origin = {origin.y - shift.y, origin.x + shift.x};
    } else {
        PDI1page.size = size;
        PDI1page.origin = origin + shift;
    }
    PDI1setupBands();
    if (pPDIstate->interpreter == PDI_PCLXL) {
        PDI1page.size = {pPDIstate->CurrentDevice.PageWidth, pPDIstate->CurrentDevice.PageHeight};
        PDI1page.origin = -PDIturnSize(paper.printableOrigin, portrait_rotation());
    }
    PDI1resetCursorOrigin();
}

void PDI1recalcFont()
{
    if (!PDIRhasContext(pPDIstate))
        install_paper_of_state();
    PDI1page.textDirection = PDIturns(PDI1page.rotation + PDI1.trotate);
    PDI1reactivateFont();
}

PDIipoint PDI1getPageExtent()
{
    PDI1recalcFont();
    PDIipoint dots = PDIturnSize(PDI1page.size, PDI1page.rotation);
    return PDI1dotsToPiu(dots);
}

void PDIsetpaper(int code)
{
    DBGprint(DBGPDI1, PDI1_TRACE_PAGE, "PDIsetpaper(%d)\n", code);
    gsSetPaperSize(pPDIstate, code);
}

void PDIsetbin(int bin)
{
    DBGprint(DBGPDI1, PDI1_TRACE_PAGE, "PDIsetbin(%d)\n", bin);
    if (PDI1settingsLocked())
        return;
    PDI1page.outputBin = bin;
    gsSetBin(pPDIstate, bin);
}

void PDIorient(int orientation)
{
    DBGprint(DBGPDI1, PDI1_TRACE_PAGE, "PDIorient(%d)\n", PDIdegrees(orientation));
    if (PDI1settingsLocked() || orientation == PDI1.orientation)
        return;
    PDI1flushUnderline();
    PDI1.orientation = orientation;
    if (!runs_pcl5()) {
        install_paper_of_state();
        return;
    }
    PDI1recalcFont();
    PDIurotate(RotNone);
}

void PDIsetXoffset(int piu)
{
    DBGprint(DBGPDI1, PDI1_TRACE_PAGE, "PDIsetXoffset(%d)\n", piu);
    PDI1.offset.x = PDI1piuToDots({piu, 0}).x;
    PDI1setLogicalPage(PDI1page.currentPaper);
}

void PDIsetYoffset(int piu)
{
    DBGprint(DBGPDI1, PDI1_TRACE_PAGE, "PDIsetYoffset(%d)\n", piu);
    PDI1.offset.y = PDI1piuToDots({0, piu}).y;
    PDI1setLogicalPage(PDI1page.currentPaper);
}

void PDIsetduplex(PDIduplex kind)
{
    if (PDI1settingsLocked())
        return;
    if (runs_pcl5()) {
        // Without copies, PDIformfeed() wouldn't leave the back side.
        PDI1page.copies = std::max<int>(PDI1page.copies, 1);
        if (PDI1global.duplexBackSide)
            PDIformfeed();
    }
    PDI1page.duplex = kind;
    if (runs_pcl5())
        PDI1recalcFont();
    else
        install_paper_of_state();
    if (kind != PDI_SIMPLEX)
        PDI1global.suppressBlankPages = false;

    constexpr const char *names[] = {"simplex", "duplex", "duplex short bind"};
    DBGprint(DBGPDI1, PDI1_TRACE_PAGE, "PDIsetduplex(%d): mode set to %s.\n", kind, names[kind]);
}

PDIduplex PDI1getDuplexMode()
{
    return PDI1page.duplex;
}

void PDIcopycount(int copies)
{
    DBGprint(DBGPDI1, PDI1_TRACE_PAGE, "PDIcopycount(%d)\n", copies);
    PDI1page.copies = copies;
}

int PDI1getCopyCount()
{
    return PDI1page.copies;
}

void PDI1setdriver(int driver)
{
    DLtrace(DLTRACE_DRIVER, "PDI1setdriver(%d)\n", driver);
    PDI1global.driver = driver;
}

int PDI1getdriver()
{
    return PDI1global.driver;
}

bool PDIformfeed(bool tracedAsJobEnd)
{
    DBGprint(DBGPDI1, PDI1_TRACE_PAGE, "PDIformfeed(%s)\n", tracedAsJobEnd ? "YES" : "no");
    if (runs_pcl5() && PDI1settingsLocked())
        return true;
    PDI1flushUnderline();
    PDIgclose();
    bool printed = PDI1endDLPage();

    if (PDI1page.duplex == PDI_SIMPLEX) {
        PDI1global.duplexBackSide = false;
        return printed;
    }
    if (PDI1page.copies != 0)
        PDI1global.duplexBackSide = !PDI1global.duplexBackSide;
    if (runs_pcl5())
        PDI1recalcFont();
    return printed;
}

void PDIcondff()
{
    if (PDI1settingsLocked())
        return;
    // What is still pending may be the only mark on the page.
    PDI1flushUnderline();
    PDIgclose();
    if (PDIRhasContext(pPDIstate))
        PDIformfeed();
}

void PDI1flushPage(PDI1side side)
{
    if (PDI1settingsLocked() || !runs_pcl5())
        return;
    PDIcondff();
    if (PDI1page.duplex != PDI_SIMPLEX && PDI1global.duplexBackSide != (side == PDI1_BACK))
        PDIformfeed();
}

void PDI1ejectDeferredPage()
{
    if (PDI1global.suppressBlankPages && std::exchange(PDI1global.deferredFormFeed, false))
        PDI1endDLPage();
}

void PDI1resetCursorOrigin()
{
    PDIRsetOrigin(pPDIstate, -PDI1page.origin);
}
