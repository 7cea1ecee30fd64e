// Hands every page to the host as its bands are rendered. One page is in flight at a time.
#include <cstdio>
#include <iterator>

#include "interpreter/host/host.h"
#include "interpreter/output/drivers/odhdw.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/render/blit/rows.h"
#include "interpreter/render/surface/surface.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/options.h"
#include "interpreter/runtime/time/timer.h"

namespace {

constexpr std::uint8_t page_kind = 11;  // the only one
constexpr int status_ignored = 7;       // the printer's host always gives 0

// Only the named bits and the capacity are read.
constexpr ODconfig config = {
    .format = 0x100,
    .devMask = 0xc5e80 | OD_ASYNCHRONOUS | OD_PLANES | OD_ALL_DEPTHS,
    .capabilities = {0x00030201, 0x64030201},
    .capacity = 2,
    .reserved1 = 0,
    .count = 2,
    .reserved2 = 0,
};

struct {
    const ODpageCallbacks *page_callbacks;
    ODbandQueued band_queued;
    ODbandDone band;
    ODpageDone page;
} driver;

// The host's codes of a range of option values, the lowest value first.
struct code_table {
    int first;
    int count;
    const std::uint8_t *codes;
    const char *unknown;
};

constexpr std::uint8_t media_codes[] = {6, 5, 4, 3, 2, 1, 0};  // LABELS to PLAIN
constexpr std::uint8_t density_codes[] = {4, 3, 2, 1, 0};      // LEVEL4 to LEVEL0
constexpr std::uint8_t lock_codes[] = {1, 0};                  // LOCKED, UNLOCKED
constexpr std::uint8_t paper_codes[] = {
    226,  // A5L
    222,  // B6
    221,  // ZL
    215,  // BIG32K
    216,  // S32K
    101,  // PCL5CUSTOM
    213,  // SIXTEENK195X270
    214,  // SIXTEENK184X260
    218,  // OFICIO
    217,  // FOLIO
    219,  // STATEMENT
    14,   // JPOST
    227,  // CUSTOM
    11,   // JISB5
    220,  // C6
    8,    // C5
    9,    // DL
    7,    // MONARCH
    6,    // COM10
    1,    // LEGAL
    0,    // LETTER
    3,    // EXECUTIVE
    12,   // B5
    2,    // A4
    17,   // A6
    16,   // A5
    0,    // MONSTER
};

constexpr code_table media = {OMpaperType::LABELS, std::size(media_codes), media_codes,
                              "Unknown media code %d\n"};
constexpr code_table papers = {OMpaper::A5L, std::size(paper_codes), paper_codes,
                               "Unknown paper code %d\n"};
constexpr code_table densities = {OMdensity::LEVEL4, std::size(density_codes), density_codes,
                                  "Unknown desnity code %d\n"};
constexpr code_table tray_locks = {OMtrayLock::LOCKED, std::size(lock_codes), lock_codes,
                                   "Unknown INTRAY code %d\n"};

// A value that the host has no code for prints as 0: plain paper, letter, lightest, unlocked.
int host_code(const code_table &table, int value)
{
    int index = value - table.first;
    if (index >= 0 && index < table.count)
        return table.codes[index];
    BIOSprintf(table.unknown, value);
    return 0;
}

PageOutputSide side_of(const PDIpageInfo &etc)
{
    if (etc.simplex)
        return PAGE_SIMPLEX;
    return etc.backSide ? PAGE_BACK : PAGE_FRONT;
}

PageOutputDescription describe(const physQueue &page)
{
    const PDIpageInfo &etc = page.etc;
    int bits = COLORFORMAT_BPC(etc.deviceColorFormat);
    PageOutputDescription description{
        .kind = page_kind,
        .bitsPerPixel = bits,
        .lines = etc.pageHeight - 2 * etc.printableOrigin.y,
        .pixelsPerLine = DLrowBytes(etc.pageWidth, bits) * 8 / bits,
        .xResolution = etc.resolution.x,
        .yResolution = etc.resolution.y,
        .mediaType = host_code(media, etc.paperType),
        .paperSize = host_code(papers, page.paperSize),
        .paperSource = page.tray,
        .colorFormat = etc.deviceColorFormat,
        .side = side_of(etc),
        .density = host_code(densities, etc.density),
        .copies = static_cast<std::uint16_t>(etc.copies),
        .tray1Locked = host_code(tray_locks, etc.tray1Lock),
        .tray2Locked = host_code(tray_locks, etc.tray2Lock),
        .manualFeed = etc.manualFeed,
        .jobOwner = {},
        .tonerModulus = {},
        .paperWidth = etc.pageWidth,
        .leftMargin = etc.printableOrigin.x,
        .topMargin = etc.printableOrigin.y,
    };
    std::snprintf(description.jobOwner, sizeof description.jobOwner, "%s", etc.jobOwner);
    std::snprintf(description.tonerModulus, sizeof description.tonerModulus, "%s",
                  etc.tonerModulus);
    return description;
}

// The host tells that the page, or without a page the whole set, is done.
void poq_jux_callback(PageOutputQueueSet *set, PageOutputQueuePage *page, std::int32_t status)
{
    BIOSprintf("poq_jux_callback(): set %p page %p status %d\n", static_cast<void *>(set),
               static_cast<void *>(page), status);
    if (status != status_ignored && !page)
        host().DestroyPageOutputQueueSet(set);
}

int poqdrvr_getconfig(const ODconfig **pConfig)
{
    DBGassert(pConfig != NULL);
    *pConfig = &config;
    return 1;
}

// The host refuses a page while it still holds the one before. The five numbers of a set are always
// these, and mean nothing to it.
int poqdrvr_startpage(physQueue *page, const ODpageCallbacks *done, ODbandQueued bandDone)
{
    PageOutputDescription description = describe(*page);
    driver = {.page_callbacks = done, .band_queued = bandDone, .band = {}, .page = {page, 0}};
    page->queueSet = nullptr;
    page->queuePage = nullptr;
    for (;;) {
        if (!page->queueSet)
            page->queueSet =
                host().CreatePageOutputQueueSet(1, 0, 6, 11, 11, nullptr, poq_jux_callback);
        if (page->queueSet)
            page->queuePage = host().AddPageToPageOutputQueueSet(page->queueSet, &description, 1);
        if (page->queuePage)
            return host().CompletePageOutputQueueSet(page->queueSet);
        timerSleep(1);
    }
}

// Offers the band until the host takes it.
int offer_band(physQueue *page, const void *data, int bytes, int plane)
{
    for (;;) {
        int result = host().AddBandToPageOutputQueuePage(page->queuePage, plane, data, bytes);
        if (result == HOST_BAND_TAKEN || result == HOST_BAND_ALSO_TAKEN)
            return result;
        if (result != HOST_BAND_AGAIN)
            BIOSprintf("poqdrvr_queueband(): AddBandToPageOutputQueuePage() returned %d\n", result);
        timerSleep(1);
    }
}

// The host takes bytes, the leftmost pixel first. Rows of 8 bits a pixel are that already.
int poqdrvr_queueband(physQueue *page, void *data, int lines, int width, int depth, int plane)
{
    int row_bytes = DLrowBytes(width, depth);
    int bytes = row_bytes * lines;
    if (depth < 8)
        wordRowToBytes(static_cast<std::uint32_t *>(data), bytes / sizeof(std::uint32_t));
    int result = offer_band(page, data, bytes, plane);
    page->scans_queued += lines;
    driver.band = {
        .pageDone = &driver.page,
        .data = data,
        .lines = lines,
        .rowBytes = row_bytes,
        .lineBytes = width / 8,
        .status = 0,
        .page = page,
    };
    return driver.band_queued(&driver.band, result);
}

void poqdrvr_finishbanding(physQueue *page)
{
    host().FinishPageOutputQueuePage(page->queuePage);
    page->queueSet = nullptr;  // the callback has destroyed it
    page->queuePage = nullptr;
    driver.page.page = driver.band.page = page;
    driver.page_callbacks->done(&driver.page);
}

void poqdrvr_abortbanding(physQueue *page)
{
    BIOSprintf("poqdrvr_abortbanding() called\n");
    poqdrvr_finishbanding(page);
}

void poqdrvr_abortpage(physQueue *page)
{
    BIOSprintf("poqdrvr_abortpage() called\n");
    host().AbortPageOutputQueuePage(page->queueSet);
}

}  // namespace

const ODdriverOps poqDriverOps = {
    .startup = [](const ODenvironment *) {},
    .shutdown = [] {},
    .getconfig = poqdrvr_getconfig,
    .startpage = poqdrvr_startpage,
    .startbanding = [](physQueue *) {},
    .finishbanding = poqdrvr_finishbanding,
    .queueband = poqdrvr_queueband,
    .queueclippedband = nullptr,
    .abortbanding = poqdrvr_abortbanding,
    .abortpage = poqdrvr_abortpage,
};
