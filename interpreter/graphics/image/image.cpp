/*
 * Takes an image's rows one at a time and draws each patch of the page once the last source row
 * that it samples has come. begin() places the image and builds the patch table, putRow() counts
 * rows and draws, and end() draws what is left from the rows at hand. A failure on the way frees
 * the state, and without a state the later calls do nothing.
 */
#include "interpreter/graphics/image/image.h"

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/image/image_state.h"
#include "interpreter/host/cancel.h"

namespace {

std::optional<IMGmapping> place_on_page(const PDIdevice &device, const IMGsetupParams &info)
{
    // Without a mapping begin() succeeds but keeps no state, so an image that is too large is
    // skipped.
    if (std::max(info.swidth, info.sheight) > IMG_MAX_SOURCE_SIZE)
        return std::nullopt;
    PDIdmatrix to_bitmap = info.Xform;
    to_bitmap.tx -= device.origin.x;
    to_bitmap.ty -= device.origin.y;
    return IMGComputeMapping(to_bitmap, info.swidth, info.sheight,
                             DLbox::ofSize(0, 0, device.PageWidth, device.PageHeight));
}

// Draws the patches whose rows have all come.
DLresult IMGDrawStep(IMGstate &image)
{
    auto draw = image.method == IMG_FAST_FILL ? IMGFastFill : IMGDrawPatch;
    for (; !image.patchptr.empty(); image.patchptr = image.patchptr.subspan(1)) {
        const IMGpatch &pt = image.patchptr.front();
        // Rows count from 0: a patch whose yMax is 7 has to wait until linesread is 8.
        if (pt.source.yMax >= image.linesread)
            break;
        if (hostYieldAndCheckCancel())
            return DL_STOP;
        if (DLresult error = draw(image, pt))
            return error;
    }
    return DL_SUCCESS;
}

}  // namespace

void IMGimage::release::operator()(IMGstate *imgState) const
{
    // The state was built by placement new, so it is destroyed by hand before its memory goes
    // back.
    std::destroy_at(imgState);
    PDI1rastFree(imgState);
}

DLresult IMGimage::begin(PDIstate *state, const IMGsetupParams &info)
{
    abandon();
    // A failure before the state exists has no shortage to copy, and reports this one.
    lastShortage = IMG_NO_PATCH_TABLE;
    if (DLresult error = PDIRprepareDrawing(state))
        return error;
    std::optional<IMGmapping> mapping = place_on_page(state->CurrentDevice, info);
    if (!mapping)
        return DL_SUCCESS;
    void *memory = PDI1rastAlloc(sizeof(IMGstate));
    if (!memory)
        return DL_ALLOCFAIL;
    imgState.reset(new (memory) IMGstate{info, state, *mapping});

    IMGSetup(*imgState);
    if (DLresult error = checked(IMGSelectTransform(*imgState)))
        return error;
    IMGreport(*imgState);
    return DL_SUCCESS;
}

bool IMGimage::isComplete() const
{
    return !imgState || imgState->patchptr.empty();
}

bool IMGimage::wantsRow() const
{
    return !isComplete() && imgState->patchptr.front().source.yMin <= imgState->linesread;
}

std::span<std::uint8_t> IMGimage::row() const
{
    DBGassert(wantsRow());
    return imgState->pixarray.row(imgState->linesread);
}

DLresult IMGimage::putRow()
{
    if (isComplete())
        return DL_SUCCESS;
    ++imgState->linesread;
    return checked(IMGDrawStep(*imgState));
}

DLresult IMGimage::end()
{
    if (!imgState)
        return DL_SUCCESS;
    // Without this cut the drawing would stop at the first patch that lacks a row.
    IMGremapPatches(*imgState);
    DLresult result = checked(IMGDrawStep(*imgState));
    abandon();
    return result;
}

void IMGimage::abandon()
{
    imgState.reset();
}

DLresult IMGimage::checked(DLresult result)
{
    if (result != DL_SUCCESS) {
        // The shortage is kept in the state, so it is copied before abandon() destroys that.
        lastShortage = imgState->shortage;
        abandon();
    }
    return result;
}
