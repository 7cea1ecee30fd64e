/*
 * Paints PCL 5's rules. PDIrectangle() turns the cursor and the far corner into device space,
 * sorts them into a corner and a size, and sets the transparency for a white fill. DLsolidrect()
 * then moves the result to the page bitmap, clips it and draws it.
 */
#include "interpreter/graphics/page/rectangle.h"

#include <cstdlib>

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/render_state.h"

DLresult DLsolidrect(PDIipoint at, PDIipoint size)
{
    DBGassert(size.x > 0 && size.y > 0);
    const PDIdevice &device = pPDIstate->CurrentDevice;
    // The box has inclusive corners, hence the - 1. A rule at -10 that is 30 dots wide becomes 0
    // to 19.
    at = at + PDI1page.origin;
    PDIibox box{std::max(at.x, 0), std::max(at.y, 0), std::min(at.x + size.x, device.PageWidth) - 1,
                std::min(at.y + size.y, device.PageHeight) - 1};
    if (box.x0 > box.x1 || box.y0 > box.y1) {
        DBGprint(DBGPDI1, PDI1_TRACE_STATE, "Giving up at line %d of %s because %s\n", __LINE__,
                 __FILE__, "the rectangle lies off the page");
        return DL_SUCCESS;
    }
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "DLsolidrect(%d, %d, %d, %d)\n", box.x0, box.y0,
             box.x1 - box.x0 + 1, box.y1 - box.y0 + 1);
    return PDIRrectDirect(pPDIstate, box);
}

DLresult PDIrectangle(PDIipoint corner)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDIrectangle(%d, %d)\n", corner.x, corner.y);
    PDIipoint from = PDI1rotatePoint(PDI1page.cursorDots);
    PDIipoint to = PDI1rotatePoint(PDI1piuToDots(corner));
    PDIipoint at{std::min(from.x, to.x), std::min(from.y, to.y)};
    PDIipoint size{std::abs(from.x - to.x), std::abs(from.y - to.y)};

    // At 1200 by 600 dpi the far corner adds two dots across and one down.
    PDIipoint dot{PDI1res.x / PDI1res.y, 1};  // as wide as high on the paper
    if (PDI1pixelPlacementMode() == 0)
        size = size + dot;
    at.x += dot.x * PDIRlongEdgeShift(pPDIstate);
    if (size.x == 0 || size.y == 0)
        return DL_SUCCESS;

    // A white foreground erases, although white is transparent otherwise.
    bool was_opaque = PDI1.patternOpaque;
    bool erases = PDI1.areaFill == FILLsolid && PDI1.color[0] == INK_WHITE;
    PDItransparent(PDI1.sourceOpaque, was_opaque || erases);
    DLresult result = DLsolidrect(at, size);
    // PDItransparent() also writes PDI1, so the mode is put back even when drawing failed.
    PDItransparent(PDI1.sourceOpaque, was_opaque);
    return result;
}
