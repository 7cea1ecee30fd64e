// Rectangles, and how all marks are painted: pattern, transparency and logical operation.
#include <algorithm>
#include <optional>

#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/rectangle.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/patterns.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

// Keeps the settings for filled rectangles and for painting marks in the shared options and
// printer state, and passes them on to the page layer. Rectangle sizes and the area fill ID are
// just stored when they arrive; filling a rectangle or selecting a pattern reads them later, so a
// job has to send them first. A filled rectangle borrows the page's fill and transparency for one
// mark and then puts the current ones back. Selecting a pattern and changing transparency, logical
// operation or pixel placement first end a raster image.
constexpr int hatch_patterns = 6;

// The values of the commands that fill a rectangle and that select the current pattern.
enum fill_kind { KIND_BLACK, KIND_WHITE, KIND_SHADE, KIND_HATCH, KIND_USER, KIND_CURRENT };

// The fill code of that kind with the area fill ID, if there is one.
std::optional<int> fill_of_kind(int kind)
{
    int id = options.areaFillID;
    if (kind == KIND_BLACK || kind == KIND_WHITE)
        return kind == KIND_BLACK ? FILLblack : FILLwhite;
    if (kind == KIND_SHADE && id <= FILLblack)
        return id;
    // Hatches are negative fill codes, which keeps them apart from shades: ID 3 gives -3. ID 0 or
    // 7 gives no fill.
    if (kind == KIND_HATCH && id >= 1 && id <= hatch_patterns)
        return -id;
    // A lookup that returns 0 means no fill, as do KIND_CURRENT and unknown kinds, which end up
    // here too.
    if (int fill = kind == KIND_USER ? UDFP_Lookup(id) : 0)
        return fill;
    return {};
}

std::optional<int> rectangle_fill(int kind)
{
    // The lowered ID stays in the options for later commands. Pattern selection doesn't lower it,
    // so there a shade above FILLblack is ignored.
    if (kind == KIND_SHADE)
        options.areaFillID = std::min(options.areaFillID, FILLblack);
    if (kind == KIND_BLACK)
        return FILLsolid;
    return kind == KIND_CURRENT ? options.currentPattern : fill_of_kind(kind);
}

void fill_rectangle(const HPcommand &command)
{
    std::optional<int> fill = rectangle_fill(command.value);
    int x = HPGetX(), y = HPGetY();
    // The far corner is the last dot inside the rectangle, hence one dot less. A width of one dot
    // gives corner.x == x and is painted; a width of 0 gives a corner left of x and returns below.
    PDIipoint corner{
        std::min(x + options.rectWidth_piu - printer.dotX_piu, HPRightEdge() - printer.dotX_piu),
        std::min(y + options.rectHeight_piu - printer.dotY_piu, HPBottomEdge() - printer.dotY_piu)};
    if (!fill || corner.x < x || corner.y < y)
        return;

    // An empty rectangle or one without a fill has returned by now, so it neither ejects a
    // deferred page nor marks the page.
    PDI1ejectDeferredPage();
    HPMarkPage();
    HPApplyPatternAnchor();
    PDIsetfill(*fill);
    PDI1beginObject(PDI_VECTOR);
    // White erases, although it is transparent in other marks.
    PDItransparent(options.sourceOpaque, options.patternOpaque || *fill == FILLwhite);
    if (PDIrectangle(HPToPageFrame(corner)) == DL_ALLOCFAIL)
        PDI1waitForMemory();
    PDItransparent(options.sourceOpaque, options.patternOpaque);
    PDIsetfill(options.currentPattern);
}

int size_in_units(const HPcommand &command, int unit, int dot)
{
    // Zero and REL_ERROR give an empty rectangle; any other size is at least one dot, so that a
    // small unit doesn't make it vanish.
    return command.value && command.rel != REL_ERROR ? std::max(unit * command.value, dot) : 0;
}

int size_in_decipoints(const HPcommand &command, int dot)
{
    // Rounds up to whole dots: with 12 units to a dot, 25 becomes 36 and 24 stays 24.
    return (command.times(PIU_PER_DECIPOINT) + dot - 1) / dot * dot;
}

void set_width(const HPcommand &command)
{
    options.rectWidth_piu = command.letter() == 'A'
                                ? size_in_units(command, printer.unitX_piu, printer.dotX_piu)
                                : size_in_decipoints(command, printer.dotX_piu);
}

void set_height(const HPcommand &command)
{
    options.rectHeight_piu = command.letter() == 'B'
                                 ? size_in_units(command, printer.unitY_piu, printer.dotY_piu)
                                 : size_in_decipoints(command, printer.dotY_piu);
}

void set_area_fill_id(const HPcommand &command)
{
    options.areaFillID = command.rel == REL_ERROR ? 0 : std::min(command.value, PCL_MAX_VALUE);
}

void select_pattern(const HPcommand &command)
{
    // The image ends even if the selection then yields no fill and the old pattern stays.
    HPrasterEnd();
    if (std::optional<int> fill = fill_of_kind(command.value)) {
        options.currentPattern = *fill;
        // Kept apart from areaFillID, which may change before the next selection.
        options.currentPatternID = options.areaFillID;
        HPApplyPatternAnchor();
        HPApplyCurrentPattern();
    }
}

void set_pattern_reference(const HPcommand &command)
{
    if (command.value > 1)
        return;
    // Both 0 and 1 move the reference point to the cursor.
    printer.patternFixed = command.value;
    printer.patternRefX_piu = HPGetX();
    printer.patternRefY_piu = HPGetY();
    HPApplyPatternRotation();
    HPApplyPatternAnchor();
}

template <bool HPoptions::*mode>
void set_transparency(const HPcommand &command)
{
    HPrasterEnd();
    if (command.value > 1)
        return;
    options.*mode = command.value;
    PDItransparent(options.sourceOpaque, options.patternOpaque);
}

void set_logical_operation(const HPcommand &command)
{
    // Has to be asked before HPrasterEnd, since afterwards no image is active.
    bool ends_image = HPrasterActive();
    HPrasterEnd();
    // Negative values and those above 255 select the default operation rather than being ignored.
    options.rop = command.rel == REL_MINUS || command.value > 255 ? PDI_DEFAULT_ROP : command.value;
    PDIopcode(options.rop);
    if (ends_image && options.rop == 0)
        HPrasterSuppress();
}

void set_pixel_placement(const HPcommand &command)
{
    HPrasterEnd();
    options.pixelPlacement = command.value != 0;
    PDI1enablePixelPlacement(options.pixelPlacement);
}

constexpr HPcommandEntry commands[] = {
    {"*cA", set_width, CMD_ANY_SIGN},
    {"*cH", set_width},
    {"*cB", set_height, CMD_ANY_SIGN},
    {"*cV", set_height},
    {"*cG", set_area_fill_id, CMD_ANY_SIGN},
    {"*cP", fill_rectangle},
    {"*vT", select_pattern},
    {"*pR", set_pattern_reference},
    {"*vN", set_transparency<&HPoptions::sourceOpaque>},
    {"*vO", set_transparency<&HPoptions::patternOpaque>},
    {"*lO", set_logical_operation},
    {"*lR", set_pixel_placement},
    {"*lW", [](const HPcommand &) { HPrasterEnd(); }},  // its data isn't used
};

}  // namespace

constinit const HPcommandTable HPfillCommands = commands;
