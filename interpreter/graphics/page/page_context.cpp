#include "interpreter/graphics/page/page_context.h"

#include <optional>
#include <utility>

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/memory/memory_cache.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/halftone.h"
#include "interpreter/graphics/pattern/user_patterns.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/render/display_list/pattern.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/runtime/memory/allocator_reports.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/trace.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

struct {
    std::optional<std::uint8_t> fill_ink;  // while the context's fill is a plain colour
    bool front_was_lost;                   // of a duplex sheet, whose back must not print alone
} page;

DLcolor gray(std::uint8_t ink)
{
    return {ink, ink, ink, ink};
}

DLcontext *context_for_fill()
{
    DLcontext *context = PDIRcontext(pPDIstate);
    if (!context)
        DLtrace(DLTRACE_FILLS, "No memory to create context\n");
    return context;
}

void report_abort(const DLcontext &context)
{
    BIOSprintf("In DLabortpage():\n");
    bitfieldHeapSummary();
    BIOSprintf("last failure: %s\n", PMlastFailure());
    // The device and the state each hold the page.
    if (context.refCount > 2)
        BIOSprintf("the page has %d references\n", context.refCount);
}

// Null when the page can't be printed.
RefPtr<DLcontext> finish_page()
{
    bool is_back = PDI1page.duplex != PDI_SIMPLEX && PDI1global.duplexBackSide;
    bool orphan = std::exchange(page.front_was_lost, false) && is_back;
    RefPtr<DLcontext> finished = orphan ? nullptr : PDIFinishPage(pPDIstate);
    page.front_was_lost = !finished && !is_back;
    return finished;
}

}  // namespace

void PDI1setupPageContext()
{
    PDIdevice &device = pPDIstate->CurrentDevice;
    PDI1takeRenderModel();
    device.type = DEV_PAGE;
    device.baseMatrix = matrixIdentity();
    PDI1setupBands();
    PDI1resetCursorOrigin();
    clipResetToPage(pPDIstate);
}

void PDI1setupBands()
{
    // The bitmap's rows run along the edge of the paper that is fed first.
    PDIipoint size = PDI1page.currentPaper.size;
    if (PDI1page.LongScanPaper && size.x < size.y)
        std::swap(size.x, size.y);
    pPDIstate->CurrentDevice.PageWidth = size.x;
    pPDIstate->CurrentDevice.PageHeight = size.y;
    PDIRsetResolution(pPDIstate, PDItoReal(PDI1res));
    PDIRsetupBands(pPDIstate);
}

DLresult PDI1contextOpened(PDIstate *state, DLcontext *context, bool onDemand)
{
    if (!onDemand)
        return DL_SUCCESS;
    DBGassert(pPDIstate == state);
    DBGassert(context == state->CurrentDevice.context.get());
    page.fill_ink.reset();
    PDIsetBrushChanged();

    if (DLresult error = PDIRsetWhiteBackground(state))
        return error;
    if (DLresult error = PDI1setFillColor(INK_BLACK))
        return error;
    if (DLresult error = PDI1sendPaintModes())
        return error;
    PDIRsetObjectHalftones(PDI1nr.halftone[PDI_TEXT], PDI1nr.halftone[PDI_VECTOR],
                           PDI1nr.halftone[PDI_RASTER]);
    PDI1forgetInstalledScreen();
    return PDI1setScreenDL();
}

bool PDI1endDLPage()
{
    STjob *job = PDI1getCurrentJob();
    if (!job || pPDIstate->CurrentDevice.type != DEV_PAGE || PDI1page.copies == 0 ||
        !OMGetCurrentBool(OMDOPRINT, OMSYSTEM)) {
        DLabortpage();
        return true;
    }
    PDIpageInfo info = PDIRgetPageInfo(pPDIstate, !PDIRhasContext(pPDIstate),
                                       PDI1page.duplex == PDI_SIMPLEX, PDI1global.duplexBackSide);
    PDIMemCacheCleanup(PDICACHE_PAGE_BOUNDARY);
    PMStartJobAction(&PMGlobalSpace);

    RefPtr<DLcontext> finished = finish_page();
    if (!finished) {
        DLabortpage();
        return false;
    }
    QMnewpage(DLRenderer, finished.take(), jobGetDriver(job), job,
              PDI1page.copies * PDI1global.copySign, &info);
    PDI1releasePageScreens();
    PDI1releasePagePatterns();
    clipCacheFree(pPDIstate);
    return true;
}

void DLabortpage()
{
    if (PDIRhasContext(pPDIstate) && (DBGmask(DBGMEMORY) & MEMORY_TRACE_ABORTS))
        report_abort(*pPDIstate->CurrentDevice.context);
    PDIdropRenderContext(pPDIstate);
    PDI1freeCreatedDLScreens();
}

DLresult PDI1setFillColor(std::uint8_t ink)
{
    const PDIdevice &device = pPDIstate->CurrentDevice;
    if (!device.context || page.fill_ink == ink)
        return DL_SUCCESS;
    DLtrace(DLTRACE_FILLS, "SetFillColor(%d)\n", ink);
    DLresult result = device.context->SetFillColor(gray(ink));
    page.fill_ink = result == DL_SUCCESS ? std::optional{ink} : std::nullopt;
    return result;
}

DLresult PDI1setFillPattern(RefPtr<DLpatternDesc> pattern, bool inCurrentColor)
{
    DLcontext *context = pattern ? context_for_fill() : nullptr;
    if (!context)
        return DL_ALLOCFAIL;
    DLtrace(DLTRACE_FILLS, "SetFillPattern(%d x %d)\n", pattern->width, pattern->height);
    page.fill_ink.reset();
    DLresult result = context->SetFillPattern(std::move(pattern));
    if (result == DL_SUCCESS && inCurrentColor)
        result = context->SetFillPatternColor(gray(PDI1.color[0]));
    return result;
}

DLresult PDI1setFillPatternOrigin()
{
    DLcontext *context = context_for_fill();
    if (!context)
        return DL_ALLOCFAIL;
    auto [x, y] = PDI1page.anchor + PDI1page.origin;
    DLtrace(DLTRACE_FILLS, "SetFillPatternOrigin(%d, %d)\n", x, y);
    return context->SetFillPatternOrigin(static_cast<DEVCOORD>(x), static_cast<DEVCOORD>(y));
}
