// HP-GL/2 in the course of a job: its start and end, each entry, macros, and the defaults.
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/pattern/user_patterns.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/fills.h"
#include "interpreter/languages/hpgl/frame.h"
#include "interpreter/languages/hpgl/labels/label.h"
#include "interpreter/languages/hpgl/labels/stick_fonts.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/hpgl/pens.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/hpgl/polygon.h"
#include "interpreter/languages/hpgl/scaling.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/raster/color_commands.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"

// Runs HP-GL/2 as a guest of PCL 5: one entry takes over the page, interprets plot commands, and
// hands the page back. GLparse() saves PCL 5's graphics, brings this state up to date from the
// link, runs the commands, then strokes what is pending before the saved graphics return. GL2data
// outlives an entry and is cleared when the link carries a reset request. A failure travels by the
// same link field, together with GLstatus, which ends the command loop. GLprologue() must come
// before the first entry, since it sets GLlink.
GLdata GL2data;
GLPCLLink *GLlink;

namespace {

// A snapshot for one macro level. The link is copied by value, so restoring it writes into PCL 5's
// own object and leaves the GLlink pointer alone.
struct saved_state {
    GLdata data;
    GLPCLLink linkSnapshot;
};

struct {
    bool owns_graphics_state;
    PDIowned<saved_state[]> savedGL2data;
} job;

// Saves PCL 5's path, clip, CTM, print direction and pixel placement, and restores them at the end.
class pcl_graphics_guard {
public:
    // The members are initialised before this body runs, so the old pixel placement is recorded
    // before it is switched off below.
    pcl_graphics_guard() : path(pathSave(pPDIstate))
    {
        pathReset(pPDIstate);
        PDI1setPixelPlacement(false);
    }
    pcl_graphics_guard(const pcl_graphics_guard &) = delete;

    ~pcl_graphics_guard()
    {
        if (PDI1.trotate != print_direction)
            PDItrotate(print_direction);
        PDI1setPixelPlacement(pixel_placement);
        PDIsetPenFlags(pPDIstate, 0);
        ctmSet(pPDIstate, matrix);
        pathRestore(pPDIstate, path);
    }

    // There was a clip, but the saved path has none: the copy could not be made.
    bool failed() const { return pPDIstate->ClipRegion && !path.clip; }

private:
    savedPath path;
    const PDImatrix matrix = ctmGet(pPDIstate);
    const PDIrotation print_direction = PDI1.trotate;
    const bool pixel_placement = PDI1global.pixelPlacementRequested;
};

// What DF resets, and IN too.
void GLdefaults()
{
    // Pending lines are closed and stroked first, while the old line type, fill and pen still
    // apply. After that the polygon buffer can be dropped.
    GLdata &gl = GL2data;
    GLpolygonClose();
    GLstrokePath();
    GLpolygonAbort();

    gl.iwActive = false;
    gl.anchorCorner = {};
    // Scaling survives only if it was on and the entry uses PCL units. Otherwise it goes off.
    gl.scalingOn = gl.scalingOn && gl.inPCLUnits();
    GLapplyScaling();
    GLapplyAnchorCorner();

    gl.plottingMode = MODE_ABSOLUTE;
    gl.lineAttributes = {};
    gl.currentLT = GLsolidLT;
    gl.solidLine = true;
    GLresetLineTypes();

    GLfreeRasterFills();
    GLfillTypeDefaults();
    gl.screen.reset();
    GLsetTransparency(true);

    gl.label = {};
    // The pen itself does not move here, so labels return to wherever it stands now.
    gl.carriageReturnPoint = GLpenPosition();
}

// What IN resets, but for the palette.
void GLplotDefaults()
{
    // Shared by IN and by an entry that resets. The raster operation is not touched here; the IN
    // command sets it separately.
    GLdata &gl = GL2data;
    GLerror = GL_OK;
    gl.rotation = 0;
    GLdefaultP1P2();
    GLdefaults();
    if (gl.inPCLUnits())
        GLsetPCLUnitsScaling(0);

    gl.penState = gl.dotPending = false;
    gl.penWidthRelative = false;
    gl.penWidth = GL_DEFAULT_WIDTH_MM;
    // Pens 0 to palette size - 1 get the default width, so the palette must have its final size by
    // now.
    GLsetPenWidths(gl.penWidth, 0, HPgetPalSize() - 1);
    // The origin is in user units, so this has to follow the scaling set above.
    GLplacePen(GLuserToDevice({}));
    GLselectPen(GLnormalizePen(gl.selectedPen));
}

GLresult default_values(const GLparams &)
{
    GLdefaults();
    PDIopcode(PDI_DEFAULT_ROP);
    return GL_OK;
}

GLresult initialize(const GLparams &)
{
    // The order matters: pending lines are stroked before the palette changes, and the palette
    // changes before GLplotDefaults() reads its size.
    GLpolygonClose();
    GLstrokePath();
    HPsetGLINPalette();
    GLplotDefaults();
    PDIopcode(PDI_DEFAULT_ROP);
    return GL_OK;
}

// No page is ejected: only PCL 5 does that. So the values in the trace line mean nothing.
GLresult GLcopypage(const GLparams &)
{
    GLstrokePath();
    GL_TRACE(WARNINGS, "copypage - xoffset %d, yoffset %d, eraseafter %c\n", 0, 0, 'T');
    return GL_OK;
}

constexpr GLcommand commands[] = {
    {"DF", "", default_values, GL_IN_POLYGON},
    {"IN", "", initialize, GL_IN_POLYGON},
    {"PG", "", GLcopypage},
    {"AF", "", GLcopypage},
};

// What a negative argument asks for: HP-GL/2 then starts as after IN.
void begin_plotter_page()
{
    HPSetOrientation(PDI_REVERSE_LANDSCAPE);
    HPsetGLINPalette();
    GLlink->resetRequested = GL_RESET;
}

// Above 3 it only matters whether the argument is odd.
int entry_argument()
{
    // For example 7 becomes 1 and 6 becomes 0, while 2, 3 and negative values pass unchanged.
    int argument = GLlink->enterArg;
    return argument > 3 ? argument % 2 : argument;
}

void GLcomeFromPCL(int argument)
{
    // The request is read and cleared in one step, so a failure noted later in this entry stays in
    // the link for PCL 5 to see.
    bool reset = std::exchange(GLlink->resetRequested, GL_NO_RESET) != GL_NO_RESET;
    if (reset)
        GL2data = {};
    // This must follow the clearing of GL2data, which would wipe it. The defaults below depend on
    // it through inPCLUnits().
    GL2data.GLarg = argument;
    bool resized = GLfollowFrame(reset);
    GL_TRACE(ENTRY, "Enter GL mode, GL2data.GLarg %d, reset %d, resize %d\n", argument, reset,
             resized);
    if (reset)
        GLplotDefaults();
    else if (GL2data.inPCLUnits())
        GLsetPCLUnitsScaling(0);

    GL2data.dotPending = false;
    // PCL 5 may have switched to a smaller palette. With 4 pens, pen 6 becomes pen 2. An empty
    // palette gives pen 1 and avoids a division by zero.
    GLselectPen(HPgetPalSize() ? GL2data.selectedPen % HPgetPalSize() : 1);
    GLsetTransparency(GL2data.transparencyMode);
    // Comes last, so that the cursor overrides the pen position left by the defaults.
    if (GL2data.startsAtCursor())
        GLplacePen(GLcursorToDevice());
}

void GLgoToPCL()
{
    // An odd exit argument gives PCL 5 the pen's position. It is handed over before the polygon is
    // closed and the path stroked.
    bool cursor_follows_pen = GLexitArg() % 2 == 1;
    if (cursor_follows_pen)
        GLhandOverCursor(GLpenPosition());
    GLpolygonClose();
    GLstrokePath();
    GL2data.currentPoint = GLpenPosition();
    if (GLlink->enterArg < 0) {
        GLlink->enterArg = 1;
        // The maximum keeps a stronger reason that the entry has recorded: GL_RESET_UEL (3) stays,
        // GL_NO_RESET (0) becomes GL_RESET (1).
        GLlink->resetRequested = std::max(GLlink->resetRequested, GL_RESET);
    }
}

void fail_job()
{
    // The link tells PCL 5 to abort, and the status makes GLmustStop() true.
    GLlink->resetRequested = GL_RESET_FAILURE;
    GLstatus = GL_TO_PCL;
}

bool start_graphics_state()
{
    // Path slots exist only if someone has begun the graphics state already. In that case
    // GLepilogue() must leave it alone.
    job.owns_graphics_state = !pPDIstate->path.slots;
    if (!job.owns_graphics_state)
        return true;
    if (PDIgstateBegin(pPDIstate) != PDI_OK)
        return false;
    if (gsInit(pPDIstate))
        return true;
    PDIgstateTerminate(pPDIstate);
    return false;
}

}  // namespace

const GLcommandTable GLjobCommands = commands;

int GLprologue(GLPCLLink *link)
{
    // The two steps that can fail come first, and the second undoes the first, so a return of 1
    // leaves no label buffer behind.
    GLlink = link;
    link->resetRequested = GL_RESET;
    if (!GLallocLabelBuffer())
        return 1;
    if (!start_graphics_state()) {
        GLfreeLabelBuffer();
        return 1;
    }
    GLopenStickFonts();
    PDI1resetUDFPCounters();
    return 0;
}

void GLepilogue()
{
    GLfreeRasterFills();
    GLcloseStickFonts();
    GLfreeLabelBuffer();
    GLpolygonAbort();
    GLfreeSavedStates();
    // Clearing the flag while testing it prevents a second release if this is called again.
    if (std::exchange(job.owns_graphics_state, false)) {
        gsRelease(pPDIstate);
        PDIgstateTerminate(pPDIstate);
    }
}

GLparserStatus GLparse()
{
    GLresetInputState();
    GLlink->pageMarked = false;
    PDIunderspace(false);
    PDIunderline(UNDERLINE_OFF);
    // Runs before the guard is built, so the guard saves and later restores the matrix of the new
    // orientation, not the old one.
    if (GLlink->enterArg < 0)
        begin_plotter_page();

    pcl_graphics_guard pcl_graphics;
    GLcomeFromPCL(entry_argument());
    // Checked only after GLcomeFromPCL(), which clears the reset request and would otherwise erase
    // the failure.
    if (pcl_graphics.failed())
        GLoutOfMemory();
    GLrunCommands();
    // Pending lines are stroked here, while HP-GL/2's clip and matrix still hold. The guard's
    // destructor then brings PCL 5's back.
    GLgoToPCL();
    return GL_TO_PCL;
}

bool GLsaveState(int level)
{
    DBGassert(level >= 0 && level < HP_SAVED_ENVIRONMENTS);
    // The array for all levels is allocated at the first save and reused until
    // GLfreeSavedStates().
    if (!job.savedGL2data)
        job.savedGL2data = PDInewArray<saved_state>(HP_SAVED_ENVIRONMENTS);
    if (job.savedGL2data)
        job.savedGL2data[level] = {GL2data, *GLlink};
    else
        GL_WARN("Cannot allocate savedGL2data!!");
    // Set after the snapshot, so the request applies to the overlay alone and disappears when the
    // state is restored.
    if (HPsource.macroLevel && HPsource.mode == MACRO_OVERLAY)
        GLlink->resetRequested = GL_RESET;
    return job.savedGL2data != nullptr;
}

void GLrestoreState(int level)
{
    DBGassert(level >= 0 && level < HP_SAVED_ENVIRONMENTS);
    if (!job.savedGL2data)
        return;
    GL2data = job.savedGL2data[level].data;
    *GLlink = job.savedGL2data[level].linkSnapshot;
}

void GLfreeSavedStates()
{
    job.savedGL2data = nullptr;
}

void GLoutOfMemory()
{
    GL_NOTE("ERROR: insufficient memory");
    PDI1waitForMemory();  // tells the host
    fail_job();
}

void GLpainted(PDIresult result)
{
    // The page counts as marked even if painting failed. Only the two results that mean exhausted
    // memory end the job; others are ignored.
    GLlink->pageMarked = true;
    if (result == PDI_LIMCHEK || result == PDI_NOPATHSPACE)
        GLoutOfMemory();
}

bool GLmustStop()
{
    // The host is polled at each call, so a cancelled job ends in the same way as one without
    // memory.
    if (hostYieldAndCheckCancel())
        fail_job();
    return GLstatus != GL_RUNNING;
}
