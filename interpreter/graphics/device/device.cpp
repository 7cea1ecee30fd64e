/*
 * Keeps the output device in state->CurrentDevice and the display list context that it draws into.
 * PDIRdimensions() starts a page: it drops the former context and creates those for masks,
 * insideness and hatches at once, while page and null devices get theirs from the first
 * PDIRcontext(). PDIFinishPage() stops the context and hands it to the caller. PDIdevsave() and
 * PDIdevrestore() copy and put back the whole device, including its reference to the context.
 */
#include "interpreter/graphics/device/device.h"

#include <cmath>
#include <utility>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/render/bands/renderer.h"
#include "interpreter/render/display_list/hatch.h"
#include "interpreter/render/display_list/insideness.h"

namespace {

constexpr std::uint32_t trace_contexts = 0x2;
constexpr int usual_band_height = 128;
constexpr float tolerance_at_300_dpi = 1.3e-4f;

// At least 2.1 units in the last place of the largest coordinate on the page.
float tolerance_for(float resolution, int extent)
{
    float largest = extent;
    // For 5100 dots at 600 dpi the base is 2.6e-4, but floats just below 5100 lie 2^-11 apart, so
    // the result is about 1.03e-3. An extent of 0 leaves the base.
    float base = resolution / 300 * tolerance_at_300_dpi;
    return std::max<double>(base, 2.1 * (largest - std::nextafter(largest, 0.0f)));
}

void update_tolerance(PDIdevice &device)
{
    device.tolerance = {tolerance_for(device.resolution.x, device.PageWidth),
                        tolerance_for(device.resolution.y, device.PageHeight)};
}

void trace_context(const char *what, const DLcontext *context)
{
    DBGprint(DBGPDI, trace_contexts, "%s: context %p, refCount %d\n", what,
             static_cast<const void *>(context), context ? context->refCount : 0);
}

// Tells the state's callback of the new context, and drops the context when it is refused.
DLresult announce_context(PDIstate *state, bool on_demand)
{
    RefPtr<DLcontext> &context = state->CurrentDevice.context;
    // No context means that its creation failed; the callback doesn't hear of it.
    if (!context)
        return DL_ALLOCFAIL;
    DLresult result = DL_SUCCESS;
    if (state->contextCreated)
        result = state->contextCreated(state, context.get(), on_demand);
    if (result != DL_SUCCESS) {
        // Has to come before the device's context is cleared, as the comparison needs it.
        // Otherwise a refused page would stay in currentPageContext.
        if (state->currentPageContext == context)
            state->currentPageContext = nullptr;
        context = nullptr;
    }
    return result;
}

// False when the context couldn't be created or, for a mask, was refused. Other device types only
// note the format here, and their context is made on demand.
bool create_special_context(PDIstate *state, DLcolorFormat format, void *page_data)
{
    PDIdevice &device = state->CurrentDevice;
    switch (device.type) {
    case DEV_MASK:
        device.context =
            DLMaskContextCreate(state->space, 0, 0, device.PageWidth, device.PageHeight, page_data);
        // Set before the announcement, so that the callback finds the formats of the new context
        // in place.
        if (device.context)
            device.deviceColorFormat = device.dlColorFormat = format;
        return announce_context(state, false) == DL_SUCCESS;
    case DEV_INSIDENESS:
        device.context = DLInsidenessContextCreate(format, state->space);
        return PDIRhasContext(state);
    case DEV_HATCH:
        device.context = DLHatchContextCreate(format, state->space, device.PageHeight);
        return PDIRhasContext(state);
    default:
        device.deviceColorFormat = format;
        return true;
    }
}

RefPtr<DLcontext> create_page(PDIstate *state)
{
    PDIdevice &device = state->CurrentDevice;
    state->currentPageContext = nullptr;
    // Has to run first: the page is created with the BandHeight that this sets.
    PDIRsetupBands(state);
    device.dlColorFormat = device.deviceColorFormat;
    state->currentPageContext =
        DLpageContextCreate(&state->renderState, device.deviceColorFormat, device.PageWidth,
                            device.PageHeight, device.BandHeight);
    return state->currentPageContext;
}

}  // namespace

PDIdimensionsResult PDIRdimensions(PDIstate *state, int width, int height, DLcolorFormat format,
                                   const PDImatrix &baseMatrix, void *pageData)
{
    // Checked before anything is stored, so an overflow leaves the device and its context as they
    // were.
    if (width < 0 || width > DEVCOORD_MAX || height < 0 || height > DEVCOORD_MAX) {
        DBGwarn(DBGPDI, "PDIRdimensions: width %d or height %d overflows DEVCOORD (return 2)\n",
                width, height);
        return PDI_DIMENSIONS_OVERFLOW;
    }
    PDIdevice &device = state->CurrentDevice;
    device.PageWidth = width;
    device.PageHeight = height;
    device.baseMatrix = baseMatrix;
    device.origin = {};
    // Without this a page device would go on drawing into the context of the former size, since
    // PDIRcontext() creates one only when there is none.
    device.context = nullptr;
    update_tolerance(device);

    // A failure is only remembered here: the hook, the CTM and the clip still get their turn, and
    // the result tells of it at the end.
    bool created = create_special_context(state, format, pageData);
    if (state->interpreter != PDI_PCLXL && device.dimensionsHook &&
        !device.dimensionsHook(device, pageData))
        return PDI_DIMENSIONS_FAILED;
    ctmResetToDevice(state);
    // Only PDI_LIMCHEK counts as a failure; other results of the clip reset pass.
    bool clipped = clipResetToPage(state) != PDI_LIMCHEK;
    return created && clipped ? PDI_DIMENSIONS_OK : PDI_DIMENSIONS_FAILED;
}

void PDIRsetResolution(PDIstate *state, PDIpoint dotsPerInch)
{
    state->CurrentDevice.resolution = dotsPerInch;
    update_tolerance(state->CurrentDevice);
}

void PDIRsetOrigin(PDIstate *state, PDIipoint origin)
{
    state->CurrentDevice.origin = origin;
}

void gsSetRenderFormat(PDIstate *state, DLcolorFormat format)
{
    state->CurrentDevice.deviceColorFormat = format;
}

void gsSetDeviceFormat(PDIstate *state, DLcolorFormat format)
{
    state->CurrentDevice.dlColorFormat = format;
}

void PDIRsetupBands(PDIstate *state)
{
    PDIdevice &device = state->CurrentDevice;
    // A requested height of 0 stands for the usual one. Heights must be multiples of 32, as the
    // assertion checks.
    device.BandHeight = device.requestedBandHeight ? device.requestedBandHeight : usual_band_height;
    DBGassert((state->CurrentDevice.BandHeight & 31) == 0);
    // Rounds up, so that a partly filled last band counts: 3300 rows in bands of 128 give 3299 /
    // 128 + 1 = 26.
    device.bandCount = (device.PageHeight - 1) / device.BandHeight + 1;
}

PDIibox PDIRpageBox(const PDIstate *state)
{
    const PDIdevice &device = state->CurrentDevice;
    auto [x, y] = device.origin;
    return {x, y, x + device.PageWidth, y + device.PageHeight};
}

bool PDIRhasContext(const PDIstate *state)
{
    return static_cast<bool>(state->CurrentDevice.context);
}

bool PDIRcreatecontext(PDIstate *state)
{
    PDIdevice &device = state->CurrentDevice;
    DBGassert(!state->CurrentDevice.context);
    switch (device.type) {
    case DEV_PAGE:
        device.context = create_page(state);
        break;
    case DEV_NONE:
    case DEV_NULL:
        device.context = DLNullContextCreate(device.deviceColorFormat, state->space);
        break;
    // Masks get their context from PDIRdimensions(), as it takes the page data that isn't at hand
    // here.
    case DEV_MASK:
        DBGwarn(DBGPDI, "PDIRcreatecontext: illegal device type DEV_MASK\n");
        DBGstop();
    default:
        DBGwarn(DBGPDI, "PDIRcreatecontext: illegal device type %d\n", device.type);
        DBGstop();
    }
    // Also turns a context that came back null into DL_ALLOCFAIL.
    if (DLresult error = announce_context(state, true)) {
        DBGprint(DBGPDI, trace_contexts,
                 "PDIRcreatecontext: CurrentDevice.context NOT CREATED, error: %s\n",
                 DLresultName(error));
        return false;
    }
    trace_context("PDIRcreatecontext", device.context.get());
    return true;
}

// Null when the creation failed or the callback refused; the next call then tries again. The
// device keeps the ownership.
DLcontext *PDIRcontext(PDIstate *state)
{
    if (!PDIRhasContext(state))
        PDIRcreatecontext(state);
    return state->CurrentDevice.context.get();
}

void PDIRinstallContext(PDIstate *state, RefPtr<DLcontext> context)
{
    DBGassert(context);
    // Read before the move below, which empties `context`.
    state->CurrentDevice.dlColorFormat = context->colorFormat;
    state->CurrentDevice.context = std::move(context);
    // When the callback refuses, the device is left without a context.
    announce_context(state, false);
}

RefPtr<DLcontext> PDIFinishPage(PDIstate *state)
{
    // Takes a reference of its own before the state lets go of the context. A page on which
    // nothing was drawn gets its context here, so it can be finished too.
    RefPtr<DLcontext> page = RefShare(PDIRcontext(state));
    PDIdropRenderContext(state);
    if (!page)
        return nullptr;
    if (DLresult error = page->Stop()) {
        DBGwarn(DBGPDI, "PDIFinishPage: DLStop returned %s\n", DLresultName(error));
        return nullptr;
    }
    return page;
}

void PDIdevreset(PDIstate *state, PDIresetReason reason)
{
    PDIdevice &device = state->CurrentDevice;
    if (reason == PDI_RESET_AFTER_JOB && device.resetHook) {
        // The hook runs while the job's matrix, size and context are still there to be read.
        // Without a hook the matrix and size stay as they are.
        device.resetHook(state, reason);
        device.baseMatrix = matrixIdentity();
        device.PageWidth = device.PageHeight = 0;
    }
    device.type = DEV_NONE;
    device.context = nullptr;
    device.flags |= DEV_MERGES_SPANS;
}

// The copy has its own reference, so the context outlives a change of device until PDIdevrestore()
// moves it back.
PDIdevice PDIdevsave(const PDIstate *state)
{
    trace_context("PDIdevsave", state->CurrentDevice.context.get());
    return state->CurrentDevice;
}

void PDIdevrestore(PDIstate *state, PDIdevice saved)
{
    state->CurrentDevice = std::move(saved);
    trace_context("PDIdevrestore", state->CurrentDevice.context.get());
}
