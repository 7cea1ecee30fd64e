/*
 * Paints the current path, a polygon, a box or a range of pixels, and manages the clip stack
 * around a job. Current paths go through fill_current_path() to paint(), which tries the fast
 * character fill before the general one. The other shapes go straight to NFfillPath() or
 * NFfillPixels().
 */
#include "interpreter/graphics/fill/fill.h"

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/fill/fast_fill.h"
#include "interpreter/graphics/fill/scan.h"
#include "interpreter/graphics/path/path.h"

namespace {

PDIresult paint(PDIstate *state, const pathDescriptor &path, NFfillRule rule)
{
    // Any result but PDI_OK from the fast fill falls through, and the general fill then paints the
    // whole path.
    bool is_character = path.flags & PATH_CHARACTER;
    if (is_character && (path.flags & PATH_FAST_FILL) && rule == NF_NON_ZERO &&
        ffFillPath(state) == PDI_OK)
        return PDI_OK;
    PDIpixelPlacement placement = is_character ? CenterPixel : gsGetPixelPlacement(state);
    return NFresultToPDI(NFfillPath(state, NFconvertPath(state, path), rule, placement));
}

PDIresult fill_current_path(PDIstate *state, NFfillRule rule)
{
    // With an unusable matrix or no device, nothing is painted, but the path is still emptied and
    // the call succeeds. An error from paint() returns early and keeps the path.
    if (ctmCheckFinite(state) == PDI_OK && state->CurrentDevice.type != DEV_NONE) {
        pathBusy busy{state};
        if (PDIresult error = paint(state, pathGetDescriptor(state), rule))
            return error;
    }
    pathReset(state);
    return PDI_OK;
}

}  // namespace

PDIresult fill_prolog(PDIstate *state)
{
    NFmemPrologue();
    clipStackFree(state, &state->ClipRegion);
    return PDI_OK;
}

void fill_epilog(PDIstate *state)
{
    // One remaining state is normal; deeper ones are reported, then freed as well.
    if (unsigned depth = clipStackDepth(state->ClipRegion); depth > 1)
        DBGwarn(DBGPDI, "warning fill_epilog: %u clip states remaining\n", depth);
    clipStackFree(state, &state->ClipRegion);
    clipCacheFree(state);
    NFmemEpilogue();
}

PDIresult PDIfillNonZero(PDIstate *state)
{
    return fill_current_path(state, NF_NON_ZERO);
}

PDIresult PDIfillEvenOdd(PDIstate *state)
{
    return fill_current_path(state, NF_EVEN_ODD);
}

PDIresult NFfillPoints(PDIstate *state, std::span<const PDIpoint> polygon,
                       PDIpixelPlacement placement)
{
    return NFresultToPDI(NFfillPath(state, NFpathOfPoints(polygon), NF_NON_ZERO, placement));
}

PDIresult mgFillRectangle(PDIstate *state, const PDIbox &box)
{
    if (NFboxIsEmpty(box))
        return PDI_OK;
    PPRounding rounding = PDIgetPixelOps(state, gsGetPixelPlacement(state));
    return NFresultToPDI(NFfillPixels(state, NFpixelsOfBox(box, rounding), rounding));
}

PDIresult clipFillPixels(PDIstate *state, const PDIibox &pixels)
{
    // Without a clip state this is an error, not an unclipped fill.
    if (!state->ClipRegion)
        return PDI_NOCLIP;
    PPRounding rounding = PDIgetPixelOps(state, gsGetPixelPlacement(state));
    return NFresultToPDI(NFfillPixels(state, pixels, rounding));
}

PDIresult clipSpanFill(PDIstate *state, int x0, int y, int x1)
{
    // The ends may come in either order, and both belong to the span.
    return clipFillPixels(state, {std::min(x0, x1), y, std::max(x0, x1), y});
}
