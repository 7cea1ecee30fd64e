/*
 * Ends pages and resets the printer. HPFormFeed() does the actual end of a page, and
 * HPEjectMarkedPage() and HPEndPage() decide by `pageState` whether to call for it. HPEscapeE()
 * ends the page and then calls HPReset(), which drops what the last job left, sets the records
 * anew from the settings, and has HPApplyEnvironment() pass them to the device. That order
 * matters, since the later steps read what the earlier ones have set.
 */
#include "interpreter/languages/pcl5/eject.h"

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/user_patterns.h"
#include "interpreter/languages/node/language_node.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/default_fonts.h"
#include "interpreter/languages/pcl5/downloads.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/macro_store.h"
#include "interpreter/languages/pcl5/macros.h"
#include "interpreter/languages/pcl5/patterns.h"
#include "interpreter/languages/pcl5/plotting.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/soft_fonts.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pcl5/text.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

void eject_or_defer(HPejectKind kind)
{
    // With blank pages suppressed, a feed on an unmarked page is only noted. One that finds
    // another already noted goes through to PDIformfeed().
    if (PDI1global.suppressBlankPages && pageState != PAGE_MARKED && !PDI1global.deferredFormFeed) {
        PDI1global.deferredFormFeed = true;
        return;
    }
    pageState = PAGE_EJECTED;
    if (!PDIformfeed(kind == EJECT_JOB_END))
        PDI1waitForMemory();
}

void reset_page()
{
    // Has to come first, as it clears the fields that the rest fills in.
    printer = {};
    printer.vmi_piu = OMGetCurrentInt(OMVMI, OMHPPCL4);
    printer.dotX_piu = PIU_PER_INCH / PDI1res.x;
    printer.dotY_piu = PIU_PER_INCH / PDI1res.y;
    printer.orientation =
        PDI1settingsLocked() ? PDI1.orientation : OMGetCurrentInt(OMORIENT, OMHPPCL4);
    options.copies = OMGetCurrentInt(OMNCOPIES, OMSYSTEM);
    PDI1global.copySign = 1;

    PDI1reset();
    PDIorient(printer.orientation);
    HPDefaultUnits();
    HPSetPaperSize(OMGetCurrentEnum(OMPAPERSIZE, OMPRINTER));
    HPSetPaperSource(OMGetCurrentEnum(OMPAPERSRC, OMSYSTEM));
    HPInitLogicalPage(HP_LENGTH_OF_PAPER, true);
}

}  // namespace

void HPFormFeed(HPejectKind kind)
{
    HPrasterEnd();
    if (PDI1settingsLocked())
        return HPHomeRow();
    // Before the eject, so that the overlay lands on this page.
    HPPlayOverlay();
    if (kind == EJECT_RETURN || (kind == EJECT_FORM_FEED && (options.lineTermination & LF_ADDS_CR)))
        HPCarriageReturn();
    eject_or_defer(kind);

    HPHomeRow();
    // If the first line has moved, the page counts as set up: a new line spacing then leaves the
    // cursor there.
    if (cursorY_piu != lastHomeRow_piu) {
        pageState = PAGE_SET_UP;
        lastHomeRow_piu = cursorY_piu;
    }
    PCL_TRACE(EVENTS, "PCL: Form Feed\n");
}

bool HPEjectMarkedPage(HPejectKind kind)
{
    if (pageState != PAGE_MARKED)
        return false;
    HPFormFeed(kind);
    return true;
}

// When it returns false, nothing was ejected, and the unmarked page was dropped unless the
// settings are locked.
bool HPEndPage()
{
    if (HPEjectMarkedPage())
        return true;
    if (!PDI1settingsLocked())
        DLabortpage();
    return false;
}

void HPReset(HPresetKind kind)
{
    PCL_TRACE(EVENTS, "PCL: Reset\n");
    // A full reset deletes macros, so none may be playing.
    DBGassert(HPsource.macroLevel == 0);
    HPrasterEnd();
    PDI1flushUnderline();
    HPMacroCancelDefine();
    HPDropOpenCharacter();
    HPDisableOverlay();
    if (kind == RESET_FULL) {
        HPMacroDeleteAll(false);
        PDIfdeltemps();
        PDI1symsetDeleteDownloaded(false);
    }
    HPMacroDropAliases();
    HPDropFontAliases();
    UDFP_Control(UDFP_DELETE_TEMPORARY, 0);

    options = {};
    parse = {};
    reset_page();
    // Follows reset_page(), which clears `printer`: the line spacing and HMI set here would be
    // lost otherwise.
    HPDefaultFonts();
    PDI1setPixelPlacement(true);
    HPApplyEnvironment();
    PDI1discardUDPatterns(UDFP_DISCARD_UNUSED);
    HPcolorReset();
    HPResetGL2();
    pageState = PAGE_FRESH;
}

void HPEscapeE()
{
    PCL_TRACE(EVENTS, "PCL: Escape-E\n");
    if (HPsource.macroLevel)
        return;
    // Before the eject: that may play the overlay, and HPDoEscape() passes over commands without
    // CMD_DEFINING while a macro is being defined.
    HPMacroCancelDefine();
    HPEjectMarkedPage(EJECT_JOB_END);
    HPReset(RESET_FULL);
}

void HPApplyEnvironment()
{
    HPSetUnits({printer.unitsPerInchX, printer.unitsPerInchY});
    PDIcopycount(options.copies);
    HPApplyRasterRotation();

    PDI1setPatternPenMode(PDI_USE_UDFP_PEN);
    HPApplyPatternAnchor();
    HPApplyPatternRotation();
    HPApplyCurrentPattern();
    PDItransparent(options.sourceOpaque, options.patternOpaque);
    PDIopcode(options.rop);
    PDI1enablePixelPlacement(options.pixelPlacement);

    // The device gets the print direction with the opposite sign: 1 is passed as -1.
    PDItrotate(PDIturns(-printer.printDir));
    PDI1setTextPath(printer.textPath);
    HPReinstallFont();
    HPApplyUnderline();
}

void HPpaint::restore() const
{
    PDI1setcolorrend(renderMethod);
    PDI1.udditherID = ditherID;
    PDI1.foregroundIsDefaultBlack = isDefaultBlack;
    PDI1nr.foregroundIndex = paletteIndex;
    // Last, so that the colour is applied with the saved method and dither already in place.
    PDI1setcolorApply(&color);
}
