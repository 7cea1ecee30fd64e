/*
 * Turns the selected fill code into a colour or pattern of the drawing context, by separate rules
 * for PCL 5 and PCL XL. The setters of the area fill, the pen mode and the gray level store their
 * value and mark the fill as pending if it changed. GetFillPat() then sends the paint modes,
 * installs the colour or pattern, and ends with the screen. The foreground kind is stored before
 * each install, so code reached from there sees the new one. A failure at any step stops the
 * sequence and leaves the fill pending for the next drawing.
 */
#include "interpreter/graphics/pattern/fill.h"

#include <algorithm>
#include <utility>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/language_hooks.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/raster_hooks.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/halftone.h"
#include "interpreter/graphics/pattern/raster_patterns.h"
#include "interpreter/graphics/pattern/user_patterns.h"
#include "interpreter/render/display_list/trace.h"

namespace {

void check_fill(int fill)
{
    DBGassert((FILLsolid <= fill && fill <= FILLblack) || (UDFP_MIN <= fill && fill <= UDFP_TOP));
}

// Shades have seven levels. On a page that lies sideways, horizontal and vertical lines change
// places, and so do the diagonals.
int builtin_pattern_of(int fill)
{
    // The index of the first limit that is not below the percentage is the shade: 2 gives 1, 3
    // gives 2, 20 gives 3 and 21 gives 4.
    constexpr int last_percent_of_level[] = {0, 2, 10, 20, 35, 55, 80, 99};
    // Indexed by the negated code, so -1 and -2 are swapped, and -3 and -4. The crossed hatches -5
    // and -6 look the same after a quarter turn and keep their codes.
    constexpr int sideways[] = {0, -2, -1, -4, -3, -5, -6};
    if (fill > 0)
        return std::ranges::lower_bound(last_percent_of_level, fill) - last_percent_of_level;
    return PDIisSideways(PDI1global.baseRotation) ? sideways[-fill] : fill;
}

DLresult install_color(PDIforeground kind, std::uint8_t ink)
{
    PDI1.foregroundKind = kind;
    return PDI1setFillColor(ink);
}

DLresult install_pattern(PDIforeground kind, DLresult (*install)(int), int pattern)
{
    PDI1.foregroundKind = kind;
    if (DLresult error = PDI1setFillPatternOrigin())
        return error;
    return install(pattern);
}

DLresult install_pcl5_fill(int fill)
{
    if (fill >= UDFP_MIN && PDI1isUDFPDefined(fill))
        return install_pattern(FG_USER_PATTERN, PDI1installUDFP, fill);
    // A user pattern that is not defined paints white here. In PCL XL a missing pattern is an
    // error instead.
    if (fill >= UDFP_MIN || fill == FILLwhite)
        return install_color(FG_WHITE, INK_WHITE);

    if (fill == FILLsolid || fill == FILLblack) {
        // A colour that was applied while black was installed stays.
        bool keeps_color = fill == FILLblack && PDI1.foregroundKind == FG_PLAIN_COLOR;
        if (PDI1.foregroundIsDefaultBlack && !keeps_color)
            PDI1setcolorQuiet(nullptr);
        return install_color(FG_PLAIN_COLOR, PDI1.color[0]);
    }
    return install_pattern(FG_BUILTIN_PATTERN, PDI1installBuiltinPattern, builtin_pattern_of(fill));
}

// Installs a fill of PCL XL.
DLresult PDIgetRotTileEntry(int fill)
{
    switch (fill) {
    case FILLwhite:
        // Stored as well as installed, so that a FILLsolid that follows, with no other colour set
        // in between, paints the same.
        PDI1.color[0] = INK_WHITE;
        return install_color(FG_WHITE, INK_WHITE);
    case FILLblack:
        PDI1.color[0] = INK_BLACK;
        return install_color(FG_PLAIN_COLOR, INK_BLACK);
    case FILLsolid:
        return install_color(PDI1.color[0] ? FG_PLAIN_COLOR : FG_WHITE, PDI1.color[0]);
    case FILLxlGray:
        return install_color(FG_PLAIN_COLOR, INK_BLACK - PDI1.xlGrayLevel);
    case FILLxlNone:
        // Installs no paint but counts as success, so install_fill() still goes on to the screen.
        return DL_SUCCESS;
    }
    DBGassert(fill >= UDFP_MIN && fill <= UDFP_TOP);
    DLresult result = install_pattern(FG_USER_PATTERN, PDIgetRasPatTile, fill);
    if (result != DL_SUCCESS)
        XLpatternFailed();
    return result;
}

DLresult install_fill()
{
    if (DLresult error = PDI1sendPaintModes())
        return error;
    DLresult result = pPDIstate->interpreter == PDI_PCLXL ? PDIgetRotTileEntry(PDI1.areaFill)
                                                          : install_pcl5_fill(PDI1.areaFill);
    // Last, since a palette's pattern brings its render method along.
    return result != DL_SUCCESS ? result : PDI1setScreenDL();
}

}  // namespace

void PDIsetfill(int fill)
{
    // Both calls come before areaFill changes, so whatever they still have to draw gets the old
    // fill.
    PDI1flushUnderline();
    PDIgclose();
    check_fill(fill);
    if (std::exchange(PDI1.areaFill, fill) != fill)
        PDIsetBrushChanged();
}

void PDI1setCharFill(int fill)
{
    check_fill(fill);
    // Doesn't mark the fill as pending, since GetFillPat() installs areaFill and never reads this
    // value.
    PDI1.characterFill = fill;
}

void PDI1setPatternPenMode(PDIpenMode mode)
{
    DBGassert(mode == PDI_USE_UDFP_PEN || mode == PDI_USE_CURRENT_PEN);
    if (std::exchange(PDI1.patternPenMode, mode) != mode)
        PDIsetBrushChanged();
}

void PDIXLsetGrayLevel(std::uint8_t level)
{
    if (std::exchange(PDI1.xlGrayLevel, level) != level)
        PDIsetBrushChanged();
}

void PDIsetBrushChanged()
{
    PDI1page.fillIsPending = true;
}

DLresult GetFillPat()
{
    DLtrace(DLTRACE_FILLS, "GetFillPat(): fill %d\n", PDI1.areaFill);
    // Cleared before the install, not after it, so that a change reported while it runs is not
    // lost.
    PDI1page.fillIsPending = false;
    DLresult result = install_fill();
    if (result != DL_SUCCESS)
        PDIsetBrushChanged();
    return result;
}
