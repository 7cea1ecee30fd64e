/*
 * Limits drawing to the clip region by pushing a clip on the display list's context. PDIclipScope
 * first classifies the box, and only one that is partly visible gets a clip: a rectangle if the
 * region is one, else a 1-bit mask. The mask is made by filling the region with a temporary mask
 * device in place of the real one. end() pops what was pushed.
 */
#include "interpreter/graphics/text/clip_mask.h"

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/render/bands/renderer.h"

namespace {

DLbox on_page(const PDIstate *state, const PDIibox &box)
{
    const PDIdevice &device = state->CurrentDevice;
    // Pages count from their own corner, so the device's origin comes off before the box is cut to
    // the page.
    auto [x, y] = device.origin;
    return DLbox{box.x0 - x, box.y0 - y, box.x1 - x, box.y1 - y} &
           DLbox::ofSize(0, 0, device.PageWidth, device.PageHeight);
}

RefPtr<DLclip> masked_clip(PDIstate *state, const DLbox &box)
{
    RefPtr<DLclip> clip = DLClipCreateMasked(state->space, box);
    if (!clip)
        return nullptr;
    auto [x, y] = state->CurrentDevice.origin;
    // Starts at the mask's own left edge and not at box.xMin, since that is the column of each
    // row's first bit.
    PDIibox area{clip->maskLeft() + x, box.yMin + y, box.xMax + x, box.yMax + y};
    return PDIclipToMask(state, area, clip->mask) == PDI_OK ? clip : nullptr;
}

// A band over its budget has recorded the clip all the same.
DLresult accepted(DLresult result)
{
    return result == DL_COMPLEX_BUILDCONTEXT ? DL_SUCCESS : result;
}

DLresult PDIclipMaskPush(PDIstate *state, const PDIibox &area)
{
    DLbox box = on_page(state, area);
    PDIibox bounds;
    bool is_rectangle = clipGetPixels(state, bounds);
    if (is_rectangle)
        box = box & on_page(state, bounds);
    if (box.empty())
        return DL_NO_CLIP;

    if (DLresult error = PDIRprepareDrawing(state))
        return error;
    RefPtr<DLclip> clip = is_rectangle ? DLClipCreate(state->space, box) : masked_clip(state, box);
    return clip ? accepted(state->CurrentDevice.context->ClipPush(std::move(clip))) : DL_ALLOCFAIL;
}

}  // namespace

PDIresult PDIclipToMask(PDIstate *state, const PDIibox &box, std::uint32_t *mask)
{
    RefPtr<DLcontext> context =
        DLMaskContextCreate(state->space, 0, 0, box.x1 - box.x0 + 1, box.y1 - box.y0 + 1, mask);
    if (!context)
        return PDI_LIMCHEK;
    // The context already exists, so a failure to create it leaves the device untouched.
    PDIdevice saved = PDIdevsave(state);
    PDIdevice &device = state->CurrentDevice;
    device.type = DEV_MASK;
    device.context = std::move(context);
    // Puts the box's top left pixel on the first bit of the mask.
    device.origin = {box.x0, box.y0};

    PDIresult result = clipFillPixels(state, box);
    PDIdevrestore(state, std::move(saved));
    return result;
}

PDIclipScope::PDIclipScope(PDIstate *state, const PDIibox &box)
{
    switch (clipClassifyRect(
        state, {float(box.x0), float(box.y0), float(box.x1 + 1), float(box.y1 + 1)})) {
    case CLIP_OUTSIDE:
        status = DL_NO_CLIP;
        break;
    case CLIP_INSIDE:
        status = PDIRprepareDrawing(state);
        break;
    case CLIP_PARTLY:
        status = PDIclipMaskPush(state, box);
        // Noted only after a successful push, so end() never pops a clip that isn't there.
        if (status == DL_SUCCESS)
            pushed_on = state->CurrentDevice.context;
    }
}

DLresult PDIclipScope::end()
{
    // Emptied by the move, so the destructor does nothing after an early end().
    RefPtr<DLcontext> context = std::move(pushed_on);
    return context ? accepted(context->ClipPop()) : DL_SUCCESS;
}
