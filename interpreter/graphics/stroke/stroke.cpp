/*
 * Paints the current path as a line, or replaces the path by that line's outline. Both ways hand
 * the path to strokePath() with a sink that receives the outline polygon by polygon. One sink
 * fills each polygon at once, the other appends it to the current path as a closed sub-path.
 */
#include "interpreter/graphics/stroke/stroke.h"

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/path/path_copy.h"
#include "interpreter/graphics/stroke/stroker.h"

namespace {

// Under a CTM that mirrors, the polygon is appended backwards, which keeps its sense in user space.
PDIresult strokeOutlineSink(PDIstate *state, std::span<const PDIpoint> polygon)
{
    const PDImatrix &m = state->transform.CTM;
    bool mirrors = PDIcross({m.a, m.b}, {m.c, m.d}) < 0;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
        PDIpoint point = polygon[mirrors ? polygon.size() - 1 - i : i];
        if (PDIresult error = i == 0 ? pathMoveTo(state, point) : pathLineToDevice(state, point))
            return error;
    }
    return pathClose(state);
}

}  // namespace

PDIresult strokeFillOutline(PDIstate *state, std::span<const PDIpoint> polygon)
{
    return NFfillPoints(state, polygon, gsGetPixelPlacement(state));
}

PDIresult pathStroke(PDIstate *state)
{
    // Without a finite CTM or a device nothing is painted, yet the path is emptied and the result
    // is PDI_OK.
    if (ctmCheckFinite(state) == PDI_OK && state->CurrentDevice.type != DEV_NONE) {
        pathBusy busy{state};
        pathDescriptor path = pathGetDescriptor(state);
        if (path.pointCount() > 0 && (path.flags & PATH_NO_COPY))
            return PDI_INVALIDACCESS;
        if (PDIresult error = strokePath(state, strokeFillOutline, path))
            return error;
    }
    pathReset(state);
    return PDI_OK;
}

PDIresult pathStrokeToPath(PDIstate *state)
{
    pathCopyRecord copy;
    if (PDIresult error = pathCopy(state, copy))
        return error == PDI_NOCURPT ? PDI_OK : error;
    // The sink appends to the current path, so that path is emptied first and the stroker walks
    // the copy.
    pathReset(state);
    PDIresult result = strokePath(state, strokeOutlineSink, copy.descriptor);
    pathSetFlags(state, copy.descriptor.flags);
    return result;
}
