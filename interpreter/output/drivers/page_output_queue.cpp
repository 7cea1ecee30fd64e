// Hands every page to the host as its bands are rendered. One page is in flight at a time.
#include <cstdio>
#include <span>

#include "common/print/parsers/pcl/jux_codes.h"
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

// State of the page in flight, set anew by startpage(). The callbacks get pointers to `band` and
// `page`, which stay valid after the call because this is static, but the next band or page
// overwrites them.
struct {
    const ODpageCallbacks *page_callbacks;
    ODbandQueued band_queued;
    ODbandDone band;
    ODpageDone page;
} driver;

// One row of the tables below, which host_code() searches from the top. The order matters only if
// a value stands there twice.
struct option_code {
    int value;  // of the option
    std::uint8_t code;
};

constexpr option_code media_codes[] = {
    {OMpaperType::LABELS, jux_labels},       {OMpaperType::PREPRINTED, jux_preprinted},
    {OMpaperType::CARDSTOCK, jux_cardstock}, {OMpaperType::TRANSPARENCY, jux_transparency},
    {OMpaperType::ENVELOPE, jux_envelope},   {OMpaperType::TOUGH, jux_tough},
    {OMpaperType::PLAIN, jux_plain},
};
constexpr option_code density_codes[] = {
    {OMdensity::LEVEL4, 4}, {OMdensity::LEVEL3, 3}, {OMdensity::LEVEL2, 2},
    {OMdensity::LEVEL1, 1}, {OMdensity::LEVEL0, 0},
};
constexpr option_code lock_codes[] = {{OMtrayLock::LOCKED, 1}, {OMtrayLock::UNLOCKED, 0}};
// MONSTER shares the code of LETTER, and has a row of its own so that it isn't reported as
// unknown.
constexpr option_code paper_codes[] = {
    {OMpaper::A5L, jux_a5l},
    {OMpaper::B6, jux_b6},
    {OMpaper::ZL, jux_envelope_zl},
    {OMpaper::BIG32K, jux_big_32k},
    {OMpaper::S32K, jux_32k},
    {OMpaper::PCL5CUSTOM, jux_pcl5_custom},
    {OMpaper::SIXTEENK195X270, jux_16k},
    {OMpaper::SIXTEENK184X260, jux_16k_184x260},
    {OMpaper::OFICIO, jux_oficio},
    {OMpaper::FOLIO, jux_folio},
    {OMpaper::STATEMENT, jux_statement},
    {OMpaper::JPOST, jux_japanese_postcard},
    {OMpaper::CUSTOM, jux_custom},
    {OMpaper::JISB5, jux_jis_b5},
    {OMpaper::C6, jux_envelope_c6},
    {OMpaper::C5, jux_envelope_c5},
    {OMpaper::DL, jux_envelope_dl},
    {OMpaper::MONARCH, jux_envelope_monarch},
    {OMpaper::COM10, jux_envelope_10},
    {OMpaper::LEGAL, jux_legal},
    {OMpaper::LETTER, jux_letter},
    {OMpaper::EXECUTIVE, jux_executive},
    {OMpaper::B5, jux_iso_b5},
    {OMpaper::A4, jux_a4},
    {OMpaper::A6, jux_a6},
    {OMpaper::A5, jux_a5},
    {OMpaper::MONSTER, jux_letter},
};

// The host's code for an option's value. One that it has no code for is reported and becomes 0:
// plain paper, letter, lightest, unlocked.
int host_code(std::span<const option_code> codes, int value, const char *report)
{
    for (const option_code &each : codes)
        if (each.value == value)
            return each.code;
    // `report` is used as the format, so it must hold exactly one %d, for the value.
    BIOSprintf(report, value);
    return 0;
}

PageOutputSide side_of(const PDIpageInfo &etc)
{
    // Simplex is asked first, so `backSide` counts only for a page of a two-sided job.
    if (etc.simplex)
        return PAGE_SIMPLEX;
    return etc.backSide ? PAGE_BACK : PAGE_FRONT;
}

PageOutputDescription describe(const physQueue &page)
{
    // Size and tray are read from the queue entry itself, where the page queue puts what was
    // granted. `etc` still has what the job asked for.
    const PDIpageInfo &etc = page.etc;
    constexpr char unknown_lock[] = "Unknown INTRAY code %d\n";
    int bits = COLORFORMAT_BPC(etc.deviceColorFormat);
    // The top margin is taken off twice, for top and bottom: 6600 lines with an origin of 100
    // leave 6400. A line is as long as its padded row: 4961 pixels of 1 bit take 624 bytes, hence
    // 4992 pixels. `paperWidth` keeps the 4961.
    PageOutputDescription description{
        .kind = page_kind,
        .bitsPerPixel = bits,
        .lines = etc.pageHeight - 2 * etc.printableOrigin.y,
        .pixelsPerLine = DLrowBytes(etc.pageWidth, bits) * 8 / bits,
        .xResolution = etc.resolution.x,
        .yResolution = etc.resolution.y,
        .mediaType = host_code(media_codes, etc.paperType, "Unknown media code %d\n"),
        .paperSize = host_code(paper_codes, page.paperSize, "Unknown paper code %d\n"),
        .paperSource = page.tray,
        .colorFormat = etc.deviceColorFormat,
        .side = side_of(etc),
        .density = host_code(density_codes, etc.density, "Unknown desnity code %d\n"),
        .copies = static_cast<std::uint16_t>(etc.copies),
        .tray1Locked = host_code(lock_codes, etc.tray1Lock, unknown_lock),
        .tray2Locked = host_code(lock_codes, etc.tray2Lock, unknown_lock),
        .manualFeed = etc.manualFeed,
        .jobOwner = {},
        .tonerModulus = {},
        .paperWidth = etc.pageWidth,
        .leftMargin = etc.printableOrigin.x,
        .topMargin = etc.printableOrigin.y,
    };
    // Both names are cut to the size of their field if need be, and end in a zero either way.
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
    // A call with a page is only logged. The one without a page means that the host has finished
    // with the set, which may then be destroyed.
    if (status != status_ignored && !page)
        host().DestroyPageOutputQueueSet(set);
}

int poqdrvr_getconfig(const ODconfig **pConfig)
{
    // The caller gets a pointer to the constant above, so there is nothing to free.
    DBGassert(pConfig != NULL);
    *pConfig = &config;
    return 1;
}

// The host refuses a page while it still holds the one before. The five numbers of a set are always
// these, and mean nothing to it.
int poqdrvr_startpage(physQueue *page, const ODpageCallbacks *done, ODbandQueued bandDone)
{
    // Built once, before the loop, so that an unknown code is reported once however often the page
    // is offered.
    PageOutputDescription description = describe(*page);
    driver = {.page_callbacks = done, .band_queued = bandDone, .band = {}, .page = {page, 0}};
    // Null pointers mark what has still to be obtained. The loop relies on that, as the entry may
    // come with other values.
    page->queueSet = nullptr;
    page->queuePage = nullptr;
    // A set, once created, is kept over the retries, and only the page is offered again. If the
    // host refuses twice, there are two sleeps and one set. There is no limit: the call returns
    // only when the host has accepted a page.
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
    // Blocks until the band is taken, so the caller gets one of the two results for a taken band.
    // Any other result is logged and treated like a request to try again.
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
    // Done in place, so the caller's band is changed. It has to come before the offers and not
    // within their loop, since a second conversion would swap the bytes back on a machine where
    // the first one swapped them.
    if (depth < 8)
        wordRowToBytes(static_cast<std::uint32_t *>(data), bytes / sizeof(std::uint32_t));
    int result = offer_band(page, data, bytes, plane);
    // Counted only now that the host has the band, so refused offers don't add to it.
    page->scans_queued += lines;
    // `rowBytes` depends on the depth and `lineBytes` doesn't: for 4992 pixels of 2 bits they are
    // 1248 and 624.
    driver.band = {
        .pageDone = &driver.page,
        .data = data,
        .lines = lines,
        .rowBytes = row_bytes,
        .lineBytes = width / 8,
        .status = 0,
        .page = page,
    };
    // The callback decides what the caller sees. The host's result is only its argument.
    return driver.band_queued(&driver.band, result);
}

// Ends the page in a fixed order. The host finishes first and may call poq_jux_callback()
// meanwhile, which needs the set. Then the pointers are cleared, so that the entry doesn't refer
// to a destroyed set, and the interpreter is told last.
void poqdrvr_finishbanding(physQueue *page)
{
    host().FinishPageOutputQueuePage(page->queuePage);
    page->queueSet = nullptr;  // the callback has destroyed it
    page->queuePage = nullptr;
    driver.page.page = driver.band.page = page;
    driver.page_callbacks->done(&driver.page);
}

// Takes the normal way out, so the host still finishes the page and the `done` callback is still
// called.
void poqdrvr_abortbanding(physQueue *page)
{
    BIOSprintf("poqdrvr_abortbanding() called\n");
    poqdrvr_finishbanding(page);
}

void poqdrvr_abortpage(physQueue *page)
{
    BIOSprintf("poqdrvr_abortpage() called\n");
    // Takes the set and not the page. Unlike abortbanding, this calls no `done` callback and
    // leaves both pointers in place.
    host().AbortPageOutputQueuePage(page->queueSet);
}

}  // namespace

// The empty functions can be called at any time, as the state of this driver begins with
// startpage(). `queueclippedband` is null, so it has to be tested before a call.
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
