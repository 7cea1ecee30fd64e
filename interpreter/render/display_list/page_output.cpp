// Prints a stopped page: renders one band after the other into a band buffer, and hands each to the
// page's output driver. A page that can't be finished is aborted, never filled up with old pixels.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "interpreter/host/cancel.h"
#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/output/drivers/od.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/render/display_list/page_context.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/time/timer.h"

namespace {

// Trace levels of the renderers. traceTimed() takes the number of a bit.
constexpr std::uint32_t trace_solid = 0x4;
constexpr std::uint32_t trace_buffer_state = 0x10;
constexpr int timed_pages = 7;
// 1 << 7 is 0x80, so the pages that DBGprint() traces by mask and those that traceTimed() traces
// by bit number hang on the same bit of DBGRENDERERS.
constexpr std::uint32_t trace_pages = 1 << timed_pages;
constexpr std::uint32_t trace_bands = 0x100;

// Trace levels of the page queue.
constexpr int timed_bands = 2;
constexpr int timed_messages = 4;

// Clears the busy mark of the page. A null done, or one without a page, is accepted and does
// nothing.
void DLRendererRelease(ODpageDone *done)
{
    if (done && done->page)
        done->page->busy = 0;
}

// Sets the abort flag before it clears busy, so whoever waits for the page to become free already
// finds it marked as aborted. If done->page is the queue being rendered, render_bands() sees the
// flag before its next band and stops there.
void DLRendererAbort(ODpageDone *done)
{
    done->page->abort = 1;
    DLRendererRelease(done);
}

void DLRendererPostEvent(ODpageDone *done, int event)
{
    // Busy is cleared before the event goes out, so a handler of the event finds the page
    // released.
    DLRendererRelease(done);
    eventPost(event, done->page, __FILE__, __LINE__);
}

// Adds the lines of a band to two totals, that of the page's done record and that of the page
// itself. The driver's result is passed through unchanged.
int DLRendererBandQueued(ODbandDone *band, int result)
{
    band->pageDone->lines += band->lines;
    band->page->linesQueued += band->lines;
    return result;
}

// Done, release and forget come to the same thing here: the page is no longer busy. Only abort and
// postEvent do more.
constexpr ODpageCallbacks DLRendererCallbacks = {
    .done = DLRendererRelease,
    .abort = DLRendererAbort,
    .postEvent = DLRendererPostEvent,
    .release = DLRendererRelease,
    .forget = DLRendererRelease,
};

// Holds what one call of DLRenderer() works on. The references aren't owned, so the queue, the
// context and the message with the page description must outlive it. The allocator is null until
// check_configuration() has run, and totalBands is 0 until print_page() computes it.
struct DLrenderController {
    physQueue &queue;
    DLcontext &context;
    const PDIpageInfo &pageInfo;
    DLallocator *deviceBandAllocator = nullptr;
    int totalBands = 0;
};

// Prints the reason and stops. As it doesn't return, the checks that call it need no error path of
// their own, and the code after them can rely on what they tested.
template <class... Arguments>
[[noreturn]] void give_up(const char *format, Arguments... arguments)
{
    BIOSprintf(format, arguments...);
    DBGstop();
}

// The page, its description and the driver come from our own code, so they must agree.
void check_configuration(DLrenderController &controller)
{
    DLcontext &context = controller.context;
    if (context.kind != DLKIND_PAGE)
        give_up("DLRenderer: Invalid page context %p (type %d)\n", &context, context.kind);
    context.DLQueryValue(DLQUERY_BAND_ALLOCATOR, &controller.deviceBandAllocator);
    if (!controller.deviceBandAllocator)
        give_up("DLRenderer: no deviceBandAllocator for context %p\n", &context);

    // Only the K colour space gets past this point. That is why the later steps can look at
    // surfaceData[0] alone and name ENG_K_PLANE to the driver.
    DLcolorFormat format = controller.pageInfo.deviceColorFormat;
    if (COLORFORMAT_COLORSPACE(format) != COLORSPACE_K)
        give_up("In DLRenderer(), unexpected color format %d\n", COLORFORMAT_COLORSPACE(format));
    int depth = COLORFORMAT_BPC(format);
    DBGprint(DBGRENDERERS, trace_pages,
             "DLRenderer: BPC(physQueue->etc.colorFormat %d) (depth) is %d, using %d\n", format,
             depth, depth);
    if (depth != 1 && depth != 2 && depth != 4 && depth != 8)
        give_up("DLRenderer: unknown bit depth %d\n", depth);

    // The driver's bit for a depth has the depth's value.
    static_assert(ONE_BIT_ABLE == 1 && TWO_BIT_ABLE == 2 && FOUR_BIT_ABLE == 4 &&
                  EIGHT_BIT_ABLE == 8);
    // The depth serves directly as a mask: a page of 4 bits per pixel needs bit 4 of devMask,
    // which is FOUR_BIT_ABLE.
    const ODconfig *devInfo;
    controller.queue.driver->getconfig(&devInfo);
    DBGassert(devInfo->devMask & ONE_PLANE_READY);
    DBGassert(devInfo->devMask & depth);
}

void trace_start(const DLrenderController &controller)
{
    DBGprint(DBGRENDERERS, trace_pages, "DLRenderer: Rendering geometry: %d total bands\n",
             controller.totalBands);
    DBGprint(DBGRENDERERS, trace_pages, "Renderer only needs one surface.\n");
    std::uint32_t levels = DBGmask(DBGRENDERERS);
    // The buffer state is printed for its own trace bit, or when pages are traced and the buffer
    // manager traces its buffers too.
    if (levels & trace_buffer_state ||
        (levels & trace_pages && DBGmask(DBGBUFFERMANAGER) & BMTRACE_BUFFERS)) {
        BIOSprintf("Rendering begins with BM state:\n");
        BuffMgrPrintDetail();
    }
}

// A solid result names a colour for the whole band, so the pixels are written here and the caller
// gets DL_SUCCESS like for any other band. Other results, failures included, go back as they are.
DLresult fill_band(DLcontext &context, DLsurface &surface)
{
    DLresult result = context.DLRender(&surface);
    if (result != DL_SOLID0 && result != DL_SOLID1)
        return result;
    DBGprint(DBGRENDERERS, trace_solid, "DLStdRendererHandler: solid %d band\n",
             result == DL_SOLID1);
    const DLsurfaceData &plane = surface.surfaceData[0];
    // All bits 1 or all bits 0 is the same solid colour at each of the accepted depths, so the
    // fill needn't know the depth.
    std::memset(plane.data, result == DL_SOLID1 ? 0xff : 0, plane.uncompressedSize);
    return DL_SUCCESS;
}

void DLQueueRenderedBand(physQueue &queue, const DLsurface &surface, int band)
{
    void *buffer = surface.surfaceData[0].data;
    // The driver's banding starts with band 0, just before that band is handed over, and not again
    // for the later bands.
    if (band == 0)
        queue.driver->startbanding(&queue);
    DBGprint(DBGRENDERERS, trace_bands,
             "DLQueueRenderedBand: queueband (noqueue) plane K band %d, buffer at %p\n", band,
             buffer);
    // Under this trace bit the buffer is marked busy just while queueband() runs. A buffer that is
    // busy before that is still in use elsewhere, and rendering stops.
    bool is_checked = DBGmask(DBGBUFFERMANAGER) & BMTRACE_BUSY;
    if (is_checked && BuffMgrTestBusy(buffer))
        give_up("Band buffer %p (%s) unexpectedly busy\n", buffer, BuffMgrDescribeBuffer(buffer));
    if (is_checked)
        BuffMgrSetBusy(buffer, 1);
    queue.driver->queueband(&queue, buffer, surface.height, surface.width,
                            COLORFORMAT_BPC(surface.colorFormat), ENG_K_PLANE);
    if (is_checked)
        BuffMgrSetBusy(buffer, 0);
}

// Renders the next band and queues it.
DLresult DLStdRendererHandler(DLrenderController &controller)
{
    const PDIpageInfo &info = controller.pageInfo;
    int band = controller.queue.bandsRendered;
    int top = band * info.bandHeight;
    DLscratchSurface surface(DLBandSurface(info.deviceColorFormat, info.pageWidth, top,
                                           std::min<int>(info.bandHeight, info.pageHeight - top)));
    DLsurfaceData &plane = surface.surfaceData[0];
    if (!DLAllocatePlane(controller.deviceBandAllocator, &plane)) {
        BIOSprintf("DLStdRendererHandler: no buffer for band %d\n", band);
        BuffMgrPrintDetail();
        BuffMgrPrintClassBuffers(BMClassBand);
        return DL_ALLOCFAIL;
    }
    DBGprint(DBGRENDERERS, trace_bands, "DLStdRendererHandler: rendering plane %s band %d to %p\n",
             DLplaneShortName(plane.plane), band, plane.data);
    // Any result but zero leaves before the band is counted or queued, so a half rendered buffer
    // doesn't reach the driver and bandsRendered still names the band that failed.
    if (DLresult result = fill_band(controller.context, surface))
        return result;
    ++controller.queue.bandsRendered;
    DLQueueRenderedBand(controller.queue, surface, band);
    return DL_SUCCESS;
}

// Reports the lost page to the host, on the same path as a job that ran out of memory.
void report_failure(DLresult result)
{
    char text[160];
    if (result == DL_ALLOCFAIL || result == DL_DECOMPRESSFAIL)
        std::snprintf(text, sizeof text,
                      "DLStdRendererHandler: Failed to %s surface data; last mem fail %s\n",
                      result == DL_ALLOCFAIL ? "allocate" : "decompress", PMlastFailure());
    else
        std::snprintf(text, sizeof text, "DLStdRendererHandler: DLRender() returned %d (%s)\n",
                      result, DLresultName(result));
    // The text goes through "%s" because it may itself contain percent signs. Its length is
    // measured with strlen(), since snprintf() returns the length before any cut to the buffer's
    // 160 bytes.
    BIOSprintf("%s", text);
    host().JuxioWriteData(text, static_cast<std::int32_t>(std::strlen(text)));
}

// Returns false when the page was given up.
bool render_bands(DLrenderController &controller, int instance)
{
    physQueue &queue = controller.queue;
    while (queue.bandsRendered < controller.totalBands) {
        // Abort and cancel are looked at once before each band, so a band that has begun is not
        // interrupted from here. Both become DL_STOP, which ends the page without a report to the
        // host.
        DLresult result =
            queue.abort || hostYieldAndCheckCancel() ? DL_STOP : DLStdRendererHandler(controller);
        if (result != DL_SUCCESS && result != DL_STOP)
            report_failure(result);
        if (result != DL_SUCCESS)
            return false;
        ++queue.bandsDone;
        traceTimed(DBGPRINTQUEUE, timed_bands, "renderer %d gets BAND DONE #%d", instance,
                   queue.bandsDone);
    }
    return true;
}

void print_page(DLrenderController &controller, int instance, int number, int how)
{
    physQueue &queue = controller.queue;
    const PDIpageInfo &info = controller.pageInfo;
    check_configuration(controller);
    // Rounds up so that a short last band counts: 5 lines in bands of 2 give (5 + 2 - 1) / 2 = 3.
    // The band height must not be zero.
    controller.totalBands = (info.pageHeight + info.bandHeight - 1) / info.bandHeight;
    // The loop in render_bands() starts from these counters, so they must be zero before it runs,
    // whatever the queue printed earlier.
    queue.bandsRendered = queue.bandsDone = queue.scans_queued = queue.linesQueued = 0;
    queue.abort = 0;
    queue.scans_total = info.pageHeight;
    trace_start(controller);

    traceTimed(DBGPRINTQUEUE, timed_messages, "renderer %d gets %s", instance,
               QMgetmsgname(QM_START_RENDERING));
    if (how != QM_FLUSH_THIS_ONE)  // which the page queue never sends
        queue.driver->startpage(&queue, &DLRendererCallbacks, DLRendererBandQueued);
    if (render_bands(controller, instance)) {
        queue.driver->finishbanding(&queue);
        traceTimed(DBGRENDERERS, timed_pages, "DLRenderer #%d done with page %d", instance, number);
    } else {
        DBGwarn(DBGRENDERERS, "DLRenderer #%d - abort rendering page (QM %d) at band %d\n",
                instance, number, queue.bandsRendered);
        // A failed page is marked and aborted at the driver, first the page and then its banding,
        // and busy is cleared here. After a success busy is left to the callbacks that startpage()
        // was given.
        queue.abort = 1;
        queue.driver->abortpage(&queue);
        queue.driver->abortbanding(&queue);
        queue.busy = 0;
    }
    BIOSprintf("\n$$$$$physQueue->scans_queued=%d$$$physQueue->scans_total=%d\n",
               queue.scans_queued, queue.scans_total);
    traceTimed(DBGPRINTQUEUE, timed_messages, "renderer %d gets %s", instance,
               QMgetmsgname(QM_SUCCESS_CLEANUP));
}

}  // namespace

// Takes over the message's reference to the page context. A discarded page skips the printing and
// goes straight to the release, where its context may be null.
void DLRenderer(physQueue *queue, QMpage *page, int instance, int how)
{
    auto *context = static_cast<DLcontext *>(page->page);
    traceTimed(DBGRENDERERS, timed_pages, "DLRenderer #%d launched for page %d, page context %p",
               instance, page->number, page->page);
    if (how != QM_DISCARD_PAGE) {
        if (how != QM_FLUSH_THIS_ONE && how != QM_PRINT_THIS_ONE && how != QM_FLING_THIS_ONE)
            give_up("Renderer gets %s for \"how print\" parameter\n", QMgetmsgname(how));
        DBGassert(context);
        DLrenderController controller{*queue, *context, page->paperDesc};
        print_page(controller, instance, static_cast<int>(page->number), how);
        // The next copy needs the same context, so the message keeps both its pointer and its
        // reference.
        if (queue->moreCopies)
            return;
    }
    // Both pointers are cleared before the reference is dropped, so neither is left pointing at a
    // context that this may destroy.
    page->page = queue->page = nullptr;
    if (context)
        RefCountRemove(context);
}
