#include "interpreter/languages/pclxl/passage.h"

#include <optional>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/tables.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/input/input.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/pcl5.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/operators.h"
#include "interpreter/languages/pclxl/page.h"
#include "interpreter/languages/pclxl/session.h"
#include "interpreter/languages/pclxl/text.h"
#include "interpreter/runtime/nodes/events.h"

namespace {

constexpr std::int32_t top_margin_piu = PIU_PER_INCH / 6;  // PCL 5 jobs have half an inch

// What the device interface holds for one of the two languages, while the other one draws.
struct environment {
    PDI1state settings;
    PDI1renderState rendering;
};

struct XLPCLPassage {
    bool is_pcl_started = false;
    bool is_first_in_page = true;
    int selected_font = XL_NO_FONT;  // the entry whose selection string PCL 5 has run last
    environment of_pcl;

    // During a passage.
    bool is_open = false;
    environment of_xl;
    PDIpaperRecord paper;
    PDIrotation rotation;
    float flatness;
    std::uint32_t bytes_left;  // of the PassThrough that is being read
} passage;

void switch_to(PDIinterpreter language, PDI1passage kind)
{
    PDIRsetinterpreter(pPDIstate, language);
    pPDIstate->CurrentDevice.baseMatrix =
        language == PDI_PCLXL ? XLsession.pageDefaultCTM : matrixIdentity();
    PDI1global.passage = kind;
    PDIsetBrushChanged();
}

bool start_pcl()
{
    if (!PDI1grafinit())
        return false;
    if (!PCL5BeginGuest()) {
        PDI1freePatternTables();
        return false;
    }
    auto whole = [](float units) { return std::min(PDItoInt(units), PIU_PER_INCH); };
    HPSetUnits({whole(XLsession.unitsPerInch.x), whole(XLsession.unitsPerInch.y)});
    return true;
}

void resume_pcl()
{
    PDI1 = passage.of_pcl.settings;
    PDI1nr = passage.of_pcl.rendering;
    printer.orientation = PDI1.orientation = passage.of_xl.settings.orientation;
}

void set_up_pcl_page()
{
    bool is_new_page = passage.is_first_in_page || !PDIRhasContext(pPDIstate);
    passage.is_first_in_page = false;
    if (is_new_page)
        PDI1.offset = {};
    PDI1setLogicalPage(PDI1page.currentPaper);
    if (is_new_page) {
        HPSetPrintDirection(0);
        HPInitLogicalPage(HP_LENGTH_OF_PAPER, false);
        printer.topMargin_piu = top_margin_piu;
    }
    HPApplyEnvironment();
}

// PCL XL's cursor in pixels of the page bitmap: device space has another origin in each language.
std::optional<PDIipoint> cursor_on_page()
{
    if (pathPointCount(pPDIstate) == 0)
        return std::nullopt;
    PDIpoint point = pathCurrentPoint(pPDIstate);
    return PDIipoint{PDItoInt(point.x), PDItoInt(point.y)} + PDI1page.origin;
}

void place_pcl_cursor(std::optional<PDIipoint> on_page)
{
    if (!on_page || printer.printDir != 0) {
        HPSetX(printer.leftMargin_piu);
        return HPHomeRow();
    }
    // The point is a corner between pixels, not a pixel.
    PDIipoint corners = PDIturnSize(PDI1page.size, PDI1page.rotation) + PDIipoint{1, 1};
    PDIipoint piu =
        PDI1dotsToPiu(PDIturnPixel(*on_page - PDI1page.origin, PDI1inverseRotation(), corners));
    HPSetX(piu.x);
    HPSetY(piu.y);
}

// PCL 5 takes the page over as it is, so the page settings are locked until it is ready.
bool XLgotoPCL(PDI1passage kind)
{
    DBGwarn(DBGPCLXL, "XLgotoPCL starts\n");
    std::optional<PDIipoint> cursor = cursor_on_page();
    if (!XLpushGraphicsState())
        return false;
    passage.is_open = true;
    passage.of_xl = {PDI1, PDI1nr};
    passage.paper = PDI1page.currentPaper;
    passage.rotation = PDI1page.rotation;
    passage.flatness = pPDIstate->line.flatness;

    switch_to(PDI_PCL, PDI1_PCL_SNIPPET);
    gsReset(pPDIstate);
    if (passage.is_pcl_started) {
        resume_pcl();
    } else {
        passage.is_pcl_started = start_pcl();
        if (!XLcheck(passage.is_pcl_started, XLerror::InsufficientMemory))
            return false;
    }
    set_up_pcl_page();
    place_pcl_cursor(cursor);
    pageState = PDIRhasContext(pPDIstate) ? PAGE_MARKED : PAGE_SET_UP;
    PDI1global.passage = kind;
    DBGwarn(DBGPCLXL, "XLgotoPCL ends\n");
    return XLcheckDevice(clipResetToPage(pPDIstate));
}

// PCL 5's current font stays, since PCLSelectFont prints with it. The settings that aren't restored
// here are set by PCL XL before each use.
void take_back_environment(bool keeps_page)
{
    passage.of_pcl = {PDI1, PDI1nr};
    PDI1nr = passage.of_xl.rendering;
    PDI1.areaFill = FILLblack;
    PDI1.monochrome = false;
    PDI1.foregroundIsDefaultBlack = true;
    switch_to(PDI_PCLXL, PDI1_NO_PASSAGE);
    PDI1setPixelPlacement(true);
    PDI1enablePixelPlacement(true);
    pPDIstate->line.flatness = passage.flatness;
    if (!keeps_page) {
        PDI1.orientation = passage.of_xl.settings.orientation;
        PDIsetpaper(passage.paper.code);
    }
    PDI1setLogicalPage(keeps_page ? PDI1page.currentPaper : passage.paper);
}

// When PCL 5 has drawn on a page of another size or orientation, PCL XL goes on with that one.
void XLcomefromPCL()
{
    DBGwarn(DBGPCLXL, "XLcomefromPCL starts\n");
    passage.is_open = false;
    take_back_environment(!PDI1settingsLocked() && PDIRhasContext(pPDIstate));
    XLpopGraphicsState();
    if (PDI1page.rotation != passage.rotation || PDI1page.currentPaper.size != passage.paper.size) {
        XLsetPageTransform();
        XLgs.pageRotation = 0;
        pathReset(pPDIstate);
        XLcheckDevice(clipResetToPage(pPDIstate));
    }
    DBGwarn(DBGPCLXL, "XLcomefromPCL ends\n");
}

// Takes the next operator if it is a PassThrough too.
bool continue_with_next_operator()
{
    for (int tag; (tag = XLpeekByte()) >= 0;) {
        bool is_pass_through = tag == static_cast<int>(XLop::PassThrough);
        if (!is_pass_through && !XLisWhiteSpace(tag))
            break;
        XLreadByte();
        ++XLtopFrame().XLoperatorPosition;
        if (is_pass_through) {
            passage.bytes_left = XLreadLengthTag();
            return true;
        }
    }
    return false;
}

// A command of PCL 5 may begin in one PassThrough and end in the next.
int next_block(byte_span &block)
{
    while (passage.bytes_left == 0)
        if (!continue_with_next_operator())
            return NODE_INPUT_EOJ;
    block = XLtakeBytes(passage.bytes_left);
    passage.bytes_left -= block.size();
    return block.empty() ? XLend.inputEvent : 0;
}

// Runs PCL 5 on the input that the caller has pushed, and pops that input.
void run_pcl(const char *caller)
{
    int end = PCL5RunGuest(caller);
    HPPopInputBuffer();
    DBGwarn(DBGPCLXL, "%s: exit because of %s\n", caller, STeventName(end));
    XLcheck(end != NODE_EOJ_ABORTED || hostYieldAndCheckCancel(), XLerror::InsufficientMemory);
}

}  // namespace

void PCLPassThrough()
{
    passage.bytes_left = XLreadLengthTag();
    if (passage.bytes_left == 0)
        return;
    bool is_same_pass = passage.is_open;
    bool was_started = passage.is_pcl_started, is_first_in_page = passage.is_first_in_page;
    if (is_same_pass || XLgotoPCL(PDIRhasContext(pPDIstate) ? PDI1_PCL_SNIPPET : PDI1_PCL_JOB)) {
        DBGwarn(DBGPCLXL,
                "%s PassThrough %u bytes, firstinSession=%d, firstinPage=%d samePass=%d\n",
                PDI1settingsLocked() ? "PCLsnippet" : "PCLjob", passage.bytes_left, !was_started,
                is_first_in_page, is_same_pass);
        passage.selected_font = XL_NO_FONT;
        HPPushInputSource(next_block);
        run_pcl("PCLPassThrough");
    }
    XLskipBytes(passage.bytes_left);
}

void XLendPassage()
{
    if (passage.is_open)
        XLcomefromPCL();
}

void XLselectPCLFont(byte_span selection)
{
    int id = XLfailed() ? XL_NO_FONT : XLfaddPCLfont(selection);
    if (!XLcheck(id != XL_NO_FONT, XLerror::IllegalAttribute))
        return;
    XLgs.font.fontID = id;
    XLreselectPCLFont(id);
}

void XLreselectPCLFont(int fontID)
{
    if (passage.selected_font == fontID)
        return;
    passage.selected_font = fontID;
    if (XLgotoPCL(PDI1_PCL_SNIPPET)) {
        byte_span selection = XLgetPCLfontName(fontID);
        DBGwarn(DBGPCLXL, "PCLSelectFont %zu bytes\n", selection.size());
        HPPushInputBuffer(selection);
        run_pcl("PCLSelectFont");
    }
    XLendPassage();
}

void XLnotePageStart()
{
    passage.is_first_in_page = true;
    passage.selected_font = XL_NO_FONT;
}

void XLclosePCL()
{
    if (passage.is_pcl_started) {
        switch_to(PDI_PCL, PDI1_PCL_SNIPPET);
        PCL5EndGuest();
        PDI1freePatternTables();
        switch_to(PDI_PCLXL, PDI1_NO_PASSAGE);
    }
    passage = {};
}
