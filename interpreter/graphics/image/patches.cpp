// Makes patches of the display list, and draws them.
#include <algorithm>
#include <cstring>

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/image/image_state.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/text/clip_mask.h"

namespace {

// Success is also what was recorded beyond the band's budget, and what a clip hides.
DLresult accepted(DLresult result)
{
    return result == DL_COMPLEX_BUILDCONTEXT || result == DL_NO_CLIP ? DL_SUCCESS : result;
}

// The surface takes the place and size of the device box, even for a bypass patch, whose plane has
// the size of the source box instead. It has no planes yet.
RefPtr<DLpatchSource> new_patch(const IMGstate &image, const DLbox &device)
{
    RefPtr<DLpatchSource> patch = DLPatchCreate(image.state->space);
    if (!patch)
        return nullptr;
    patch->surface.left = device.xMin;
    patch->surface.top = device.yMin;
    patch->surface.width = device.width();
    patch->surface.height = device.height();
    patch->surface.colorFormat = colorFormat(1, image.depth);
    patch->flags = image.depth == 1 ? DLPATCH_BITONAL : 0;
    return patch;
}

// The new plane's pixels have no value yet. Null without memory.
DLsurfaceData *add_plane(DLpatchSource &patch, DLplane code, const DLbox &size, int depth)
{
    DLsurfaceData plane =
        DLSurfaceDataMake(code, size.width(), size.height(), DLrowBytes(size.width(), depth));
    if (!DLAllocatePlane(&DLflatAllocator, &plane))
        return nullptr;
    DLSurfaceAddPlane(&patch.surface, plane);
    // Points to the entry in the patch, not to the local copy.
    return &patch.surface.planes().back();
}

// Padding is tested along with the pixels, so a bit set there makes the plane count as inked.
bool is_blank(const DLsurfaceData &plane)
{
    std::span words(static_cast<const std::uint32_t *>(plane.data), plane.currentSize / 4);
    return std::ranges::all_of(words, [](std::uint32_t word) { return word == 0; });
}

DLresult PDI1DrawDLPatch(const IMGstate &image, RefPtr<DLpatchSource> patch, RefPtr<DLclip> shadow)
{
    // The debugging switch blackens every plane, the mask included. This comes before the test for
    // blank planes, so a blackened patch is drawn even if it had no ink.
    std::uint32_t black_switch =
        image.method == IMG_BYPASS ? IMG_BLACK_BYPASS_PATCHES : IMG_BLACK_TRANSFORMED_PATCHES;
    if (DBGmask(DBGSHAREDIMAGE) & black_switch)
        for (DLsurfaceData &plane : patch->surface.planes())
            std::memset(plane.data, 0xff, plane.currentSize);
    // With a transparent source, the last plane is the mask.
    if (!PDI1.sourceOpaque && is_blank(patch->surface.planes().back()))
        return DL_SUCCESS;

    DBGprint(DBGSHAREDIMAGE, IMG_TRACE_DRAWING, "IMGDrawPatch: pt->numPlanes %d\n",
             patch->surface.numSurfaceData);
    // This reference keeps the context alive and makes the push, the draw and the pop go to the
    // same one.
    RefPtr<DLcontext> context = image.state->CurrentDevice.context;
    if (!context)
        return DL_ALLOCFAIL;
    if (!shadow)
        return accepted(context->DrawPatch(std::move(patch)));

    // The raw result is needed here. DL_COMPLEX_BUILDCONTEXT still counts as pushed and has to be
    // popped, while DL_NO_CLIP means that nothing would show: the patch is dropped and success
    // returned.
    DLresult pushed = context->ClipPush(std::move(shadow));
    if (pushed != DL_SUCCESS && pushed != DL_COMPLEX_BUILDCONTEXT)
        return accepted(pushed);
    // The clip is popped even when drawing fails, so that pushes and pops stay balanced. The error
    // of the draw is then reported before that of the pop.
    DLresult drawn = accepted(context->DrawPatch(std::move(patch)));
    DLresult popped = accepted(context->ClipPop());
    return drawn != DL_SUCCESS ? drawn : popped;
}

// Both kinds of transparency treat white pixels apart, and know them by the mask. A plane of one
// bit is its own mask.
DLresult draw_transformed(IMGstate &image, const IMGpatch &pt, RefPtr<DLpatchSource> patch)
{
    bool needs_mask = !PDI1.sourceOpaque || !PDI1.patternOpaque;
    DLplane code = needs_mask && image.depth == 1 ? planeMask : planeK;
    IMGpatchRows rows{.plane = add_plane(*patch, code, pt.device, image.depth)};
    if (!rows.plane)
        return image.fail(IMG_NO_PLANES);
    // The mask is added after the plane of samples, because PDI1DrawDLPatch looks for it in the
    // last place. At a depth of 1 the single plane already has the mask's code and no second one
    // is made.
    if (needs_mask && code != planeMask) {
        rows.mask = add_plane(*patch, planeMask, pt.device, 1);
        if (!rows.mask)
            return image.fail(IMG_NO_MASK);
    }

    // The patches of a slanted image reach beyond its edges: a clip leaves those pixels out.
    RefPtr<DLclip> shadow;
    // If the reach equals the source box, every pixel of the patch lands on a sample and no clip
    // is needed. The reach is not cut to the source, so any pixel outside makes the two differ.
    if (!image.mapping.isOrthogonal && image.mapping.reach(pt.device) != pt.source) {
        shadow = DLClipCreateMasked(image.state->space, pt.device);
        if (!shadow)
            return image.fail(IMG_NO_MASK);
        rows.shadow = shadow.get();
    }
    // The shadow is filled through the borrowed pointer in `rows`, so it must be transformed
    // before its owner is moved into the draw.
    IMGTransformPatch(image, pt, rows);
    return PDI1DrawDLPatch(image, std::move(patch), std::move(shadow));
}

// The renderer turns a patch but doesn't mirror it, so a mirrored one has its rows reversed.
DLresult draw_bypass(IMGstate &image, const IMGpatch &pt, RefPtr<DLpatchSource> patch)
{
    const PDIdmatrix &m = image.mapping.Xform;
    // Quarter turns, counterclockwise, as in DLPATCH_ORIENTATION.
    int orientation = image.mapping.isSideways ? (m.b < 0 ? 1 : 3) : (m.a > 0 ? 0 : 2);
    // A negative determinant means a mirror image. With a = 2 and d = -3 the orientation is 0 and
    // the reversed rows flip it top to bottom. With a = -2 and d = 3 it is a half turn, and the
    // same reversal makes that a flip from left to right.
    bool is_mirrored = m.a * m.d < m.b * m.c;
    patch->flags |= DLPATCH_BYPASS | orientation;
    DLsurfaceData *plane = add_plane(*patch, planeK, pt.source, 8);
    if (!plane)
        return image.fail(IMG_NO_PLANES);

    auto *to = static_cast<std::uint8_t *>(plane->data);
    for (int i = 0; i < plane->height; ++i, to += plane->widthBytes) {
        int line = is_mirrored ? pt.source.yMax - i : pt.source.yMin + i;
        std::memcpy(to, &image.pixarray.row(line)[pt.source.xMin], plane->widthBytes);
    }
    return PDI1DrawDLPatch(image, std::move(patch), nullptr);
}

DLresult draw_patch(IMGstate &image, const IMGpatch &pt)
{
    DBGprint(DBGSHAREDIMAGE, IMG_TRACE_DRAWING,
             "IMGDrawPatch: pt->dxmin %d, pt->dymin %d, pt->dxmax %d, pt->dymax %d\n",
             pt.device.xMin, pt.device.yMin, pt.device.xMax, pt.device.yMax);
    RefPtr<DLpatchSource> patch = new_patch(image, pt.device);
    if (!patch)
        return image.fail(IMG_NO_PATCH);
    // Both functions take over the patch, so it is released with them if they fail before drawing.
    return (image.method == IMG_BYPASS ? draw_bypass : draw_transformed)(image, pt,
                                                                         std::move(patch));
}

}  // namespace

DLresult IMGDrawPatch(IMGstate &image, const IMGpatch &pt)
{
    if (!image.clipped) {
        DLresult ready = PDIRprepareDrawing(image.state);
        return ready != DL_SUCCESS ? ready : draw_patch(image, pt);
    }
    PDIclipScope clip(image.state, IMGdeviceSpace(image, pt.device));
    // A clip that hides the whole patch ends here as a success, before any patch is made.
    if (clip.result() != DL_SUCCESS)
        return accepted(clip.result());
    DLresult drawn = draw_patch(image, pt);
    // The clip's own result matters only after a successful draw. Otherwise the error of the draw
    // is returned.
    return drawn != DL_SUCCESS ? drawn : clip.end();
}
