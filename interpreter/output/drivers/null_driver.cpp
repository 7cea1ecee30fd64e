// The null driver: checks each band, counts the pages and prints nothing.
#include <cstddef>

#include "interpreter/output/drivers/odhdw.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_text.h"
#include "interpreter/runtime/options/options.h"

namespace {

// Only the named bits and the capacity are read.
constexpr ODconfig config = {
    .format = 0x80,
    .devMask = 0x99000 | ONE_PLANE_READY | OD_ALL_DEPTHS,
    .capabilities = {0x03000102, 0x64030201},
    .capacity = 1,
    .reserved1 = 0,
    .count = 1,
    .reserved2 = 0,
};

bool upNRunnin;  // between startup and shutdown
int pages;       // since the startup
int bands;       // of this page
physQueue *pq;   // this page
const ODpageCallbacks *page_callbacks;
ODbandQueued bcb;  // the callback for its bands
ODpageDone page_done;

void NULLstartup(const ODenvironment *pde)
{
    DBGprint(DBGENGINE, NULL_TRACE_PAGES, "NULL startup\n");
    DBGassert(pde != NULL);
    pages = 0;
    upNRunnin = true;
}

void NULLshutdown()
{
    DBGprint(DBGENGINE, NULL_TRACE_PAGES, "NULL shutdown\n");
    upNRunnin = false;
    if (pages == 0 || DBGmask(DBGENGINE) & NULL_TRACE_PAGES)
        return;
    if (pages == 1)
        BIOSprintf("One page");
    else
        BIOSprintf("Total of %d pages", pages);
    BIOSprintf(" printed by null driver\n");
}

int NULLgetconfig(const ODconfig **pConfig)
{
    *pConfig = &config;
    return upNRunnin;
}

const char *name_of(int option, int entity, int value)
{
    const char *name = OMNameOfValue(option, entity, value);
    return name ? name : "unknown";
}

void trace_page(const physQueue &page)
{
    if (!(DBGmask(DBGENGINE) & NULL_TRACE_PAGES))
        return;
    const PDIpageInfo &etc = page.etc;
    BIOSprintf("null driver printing page %d on %s (%s)", pages,
               name_of(OMPAPERSIZE, OMPRINTER, page.paperSize),
               name_of(OMPAPERSRC, OMSYSTEM, page.tray));
    BIOSprintf(", %dx%d", etc.pageWidth, etc.pageHeight);
    if (!etc.simplex)
        BIOSprintf(etc.backSide ? ", back side" : ", front side");
    BIOSprintf("\n");
}

int NULLstartpage(physQueue *page, const ODpageCallbacks *done, ODbandQueued bandDone)
{
    DBGassert(upNRunnin);
    ++pages;
    trace_page(*page);
    pq = page;
    page_callbacks = done;
    bcb = bandDone;
    page_done = {page, 0};
    bands = 0;
    page->scans_queued = 0;
    return 0;
}

void NULLstartbanding(physQueue *)
{
    DBGprint(DBGENGINE, NULL_TRACE_BANDS, "NULL start banding\n");
}

void NULLfinishbanding(physQueue *page)
{
    DBGassert(page == pq);
    DBGprint(DBGENGINE, NULL_TRACE_BANDS, "NULL finish banding\n");
    if (page->scans_queued < page->scans_total)
        BIOSprintf("NULLfinishbanding detects unfinished page!  (%d/%d scans)\n",
                   page->scans_queued, page->scans_total);
    page_callbacks->done(&page_done);
}

bool NULLvaliddepth(int depth)
{
    return depth == 1 || depth == 2;
}

void check_band(physQueue *page, const void *where, int depth, int plane, const char *caller)
{
    DBGassert(page == pq);
    DBGassert(where != NULL);
    int space = COLORFORMAT_COLORSPACE(page->etc.deviceColorFormat);
    if (space != COLORSPACE_K) {
        DBGwarn(DBGENGINE, "%s: invalid color space %d\n", caller, space);
        DBGstop();
    }
    DBGassert(NULLvaliddepth(depth));
    DBGassert(plane == ENG_K_PLANE);
}

int take_band(physQueue *page, const void *data, int lines)
{
    page->scans_queued += lines;
    ++bands;
    ODbandDone band{};
    band.pageDone = &page_done;
    band.data = data;
    band.lines = lines;
    band.page = page;
    DBGassert(bcb);
    return bcb(&band, 0);
}

int NULLqueueband(physQueue *page, void *data, int lines, int width, int depth, int plane)
{
    check_band(page, data, depth, plane, "NULLqueueband");
    if (depth == 1)
        DBGprint(DBGENGINE, NULL_TRACE_BANDS, "null driver gets band %d, %dx%d at %p\n", bands,
                 lines, width, data);
    else
        DBGprint(DBGENGINE, NULL_TRACE_BANDS, "null driver gets band %d, %dx%dx%d at %p\n", bands,
                 lines, width, depth, data);
    return take_band(page, data, lines);
}

int NULLqueueclippedband(physQueue *page, const void *data, int lines, int width, int left,
                         int depth, int plane)
{
    check_band(page, data, depth, plane, "NULLqueueclippedband");
    if (depth == 1)
        DBGprint(DBGENGINE, NULL_TRACE_BANDS, "null driver gets clipped band %d, %dx%d+%d at %p\n",
                 bands, lines, width, left, data);
    else
        DBGprint(DBGENGINE, NULL_TRACE_BANDS,
                 "null driver gets clipped band %d, %dx%d+%dx%d at %p\n", bands, lines, width, left,
                 depth, data);
    return take_band(page, data, lines);
}

void NULLabortbanding(physQueue *)
{
    DBGprint(DBGENGINE, NULL_TRACE_PAGES, "NULL abortbanding\n");
}

void NULLabortpage(physQueue *page)
{
    DBGprint(DBGENGINE, NULL_TRACE_PAGES, "NULL abortpage %p\n", static_cast<void *>(page));
}

}  // namespace

const ODdriverOps nullDriverOps = {
    .startup = NULLstartup,
    .shutdown = NULLshutdown,
    .getconfig = NULLgetconfig,
    .startpage = NULLstartpage,
    .startbanding = NULLstartbanding,
    .finishbanding = NULLfinishbanding,
    .queueband = NULLqueueband,
    .queueclippedband = NULLqueueclippedband,
    .abortbanding = NULLabortbanding,
    .abortpage = NULLabortpage,
};
