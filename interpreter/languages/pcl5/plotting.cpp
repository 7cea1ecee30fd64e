/*
 * Passes control between PCL 5 and HP-GL/2 by way of one block, GL2HandOver. The frame commands
 * and the reset functions only write to it and mark what has changed. HPRunGL2() then adds the
 * cursor, lets GLparse() run until it hands back, and brings the pen, the settings in common and a
 * failure over to PCL's state. HPBeginGL2() wipes the block and gives its address to HP-GL/2, so
 * it comes before all other use in a job.
 */
#include "interpreter/languages/pcl5/plotting.h"

#include <algorithm>
#include <array>

#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/hpgl/hpgl.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

GLPCLLink GL2HandOver;
const char *caller = "";
// By depth, whether GLsaveState() succeeded, so that HPRestoreGL2() never restores a state that
// wasn't saved.
std::array<bool, HP_SAVED_ENVIRONMENTS> is_saved;

// HP-GL/2 doesn't follow the print direction.
PDIipoint unturned_page_size()
{
    return PDIturnSize({printer.pageWidth_piu, printer.pageLength_piu}, printer.printDir);
}

void HPReturnFromGL2(const HPpaint &paint)
{
    if (GL2HandOver.pageMarked)
        pageState = PAGE_MARKED;
    if (GL2HandOver.resetRequested == GL_RESET_FAILURE)
        HPFailJob();

    // The two languages share these.
    options.rop = PDI1.rop;
    options.pixelPlacement = PDI1pixelPlacementEnabled();
    paint.restore();
    HPApplyEnvironment();

    PDIipoint pen{GL2HandOver.pclCursorX, GL2HandOver.pclCursorY};
    // A pen that ends where PCL's cursor was leaves the cursor alone. The comparison needs the
    // device's cursor to be back in its old place, which HPRunGL2() sees to before the call.
    if (pen == PDI1page.cursor)
        return;
    PDIipoint last = unturned_page_size();
    // The pen may have ended off the page, so each coordinate is limited: an x of -50 becomes 0,
    // and one beyond last.x becomes last.x.
    PDIsetabsx(std::max(std::min(pen.x, last.x), 0));
    PDIsetabsy(std::max(std::min(pen.y, last.y), 0));
    cursorY_piu = HPGetY();
}

void mark_frame_changed()
{
    GL2HandOver.frameChanged = GL2HandOver.pageSizeChanged = true;
}

template <std::int32_t GLPCLLink::*side>
void set_plot_size(const HPcommand &command)
{
    GL2HandOver.*side = command.timesRoundedUp(PIU_PER_INCH);
    mark_frame_changed();
}

// 0 puts the frame's corner at the cursor, any other value where the top margin begins.
void set_frame_anchor(const HPcommand &command)
{
    // The fraction counts too: 0.5 has the value 0 but doesn't mean the cursor.
    bool at_cursor = command.value == 0 && command.fraction == 0;
    GL2HandOver.anchorX = at_cursor ? PDI1page.cursor.x : 0;
    GL2HandOver.anchorY = at_cursor ? PDI1page.cursor.y : printer.topMargin_piu;
    mark_frame_changed();
}

// 0 stands for the default size. `page` has the last positions, a PCL unit before the page's edges.
// Only the height adds that unit, and it takes the horizontal one; nobody knows why.
void set_frame_size(const HPcommand &command)
{
    PDIipoint page = unturned_page_size();
    int size = command.timesRoundedUp(PIU_PER_DECIPOINT);
    if (command.letter() == 'X')
        GL2HandOver.frameWidth = size ? size : page.x;
    else
        GL2HandOver.frameHeight = size ? size : page.y - 2 * DEFAULT_MARGIN_PIU + printer.unitX_piu;
    mark_frame_changed();
}

constexpr HPcommandEntry commands[] = {
    {"*cK", set_plot_size<&GLPCLLink::plotWidth>},
    {"*cL", set_plot_size<&GLPCLLink::plotHeight>},
    {"*cT", set_frame_anchor},
    {"*cX", set_frame_size},
    {"*cY", set_frame_size},
};

}  // namespace

constinit const HPcommandTable HPplottingCommands = commands;

bool HPBeginGL2()
{
    GL2HandOver = {};
    return GLprologue(&GL2HandOver) == 0;
}

void HPEndGL2()
{
    GLfreeSavedStates();
    GLepilogue();
}

void HPsetCaller(const char *name)
{
    caller = name;
}

void HPRunGL2(bool atCursor)
{
    // Within a macro definition the HP-GL/2 goes to GLMacDef() and nothing is plotted, so the page
    // and the cursor must stay untouched.
    if (HPsource.macroDef) {
        GLMacDef();
        return;
    }
    // The page has to be ready before the cursor is read, since the plot starts from the cursor on
    // that page.
    PDI1ejectDeferredPage();
    PDI1flushUnderline();
    if (pageState != PAGE_MARKED)
        HPSetupLogicalPage();
    PDIipoint cursor = PDI1page.cursor;
    GL2HandOver.pclCursorX = cursor.x;
    GL2HandOver.pclCursorY = cursor.y;
    GL2HandOver.enterArg = atCursor;
    // Made before GLparse() changes the paint, so that HPReturnFromGL2() can put PCL's own back.
    HPpaint paint;

    PCL_TRACE(CYCLE, "PCL: GL2_FROM_PCL PCL()\n");
    PCL_TRACE(CYCLE, "%s: call from PCL to GL2\n", caller);
    GLparse();
    PCL_TRACE(CYCLE, "%s: call from GL2 to PCL\n", caller);

    // Labels move the device's cursor.
    PDI1setCursorX(cursor.x);
    PDI1setCursorY(cursor.y);
    HPReturnFromGL2(paint);
}

void HPResetGL2()
{
    GL2HandOver.resetRequested = GL_RESET;
}

void HPDefaultPictureFrame()
{
    GL2HandOver.anchorX = printer.leftMargin_piu;
    GL2HandOver.anchorY = printer.topMargin_piu;
    GL2HandOver.frameWidth = HPRightEdge();
    // The added unit counts the last position in: from 150 to 3149 with a unit of 1, the height is
    // 3000.
    GL2HandOver.frameHeight = printer.textBottom_piu - printer.topMargin_piu + printer.unitY_piu;
    HPMarkPictureFrameDefaults();
}

void HPMarkPictureFrameDefaults()
{
    // A plot size of 0 stands for the size of the frame, so the plot isn't scaled by an earlier
    // command.
    GL2HandOver.plotWidth = GL2HandOver.plotHeight = 0;
    mark_frame_changed();
}

void HPMarkOffsetsChanged()
{
    GL2HandOver.offsetsChanged = true;
}

void HPSaveGL2(int depth)
{
    is_saved[depth] = GLsaveState(depth);
    if (!is_saved[depth])
        PDI1waitForMemory();
}

// Returning to depth 0 leaves nothing to go back to, so the saved states of all depths are freed,
// even if the one at 0 couldn't be saved.
void HPRestoreGL2(int depth)
{
    if (is_saved[depth])
        GLrestoreState(depth);
    if (depth == 0)
        GLfreeSavedStates();
}

void HPStartGL2Definition()
{
    GLmacroTerminatorDefault();
}
