// host.h: everything that the interpreter needs from the system it runs in.
//
// The host fills one record of operations, installs it and calls `Juxmain`. The interpreter calls
// them from its own thread only, and has no other interface to the outside.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

enum PageOutputSide : std::int32_t { PAGE_SIMPLEX, PAGE_FRONT, PAGE_BACK };

// What the host is told about a page before its bands come.
struct PageOutputDescription {
    std::uint8_t kind;  // always 11
    std::int32_t bitsPerPixel;
    std::int32_t lines;
    std::int32_t pixelsPerLine;  // a whole number of 32-bit words
    std::int32_t xResolution;
    std::int32_t yResolution;
    std::int32_t mediaType;     // a jux_media: see jux_codes.h
    std::int32_t paperSize;     // a jux_paper
    std::int32_t paperSource;   // as the interpreter's option OMPAPERSRC
    std::uint32_t colorFormat;  // a DLcolorFormat
    PageOutputSide side;
    std::int32_t density;      // 0 (lightest) to 4
    std::int32_t copies;       // 0 means 1
    std::int32_t tray1Locked;  // 1 or 0, as the next two
    std::int32_t tray2Locked;
    std::int32_t manualFeed;
    char jobOwner[256];
    char tonerModulus[128];  // PJL's variable TONERMODULUS, which the firmware ignores

    // Pixels. The first pixel lies at the margins, and as many rows as above it are left out below.
    std::int32_t paperWidth;
    std::int32_t leftMargin;
    std::int32_t topMargin;
};

// The host's own records of a page and of the set that it belongs to.
struct PageOutputQueueSet;
struct PageOutputQueuePage;

// Tells that a page (or, without a page, the whole set) is done. `status` is 0. The interpreter
// destroys a set that is done, within this call.
using PageOutputQueueCallback = void (*)(PageOutputQueueSet *set, PageOutputQueuePage *page,
                                         std::int32_t status);

// What INFgetOptionValue() answers. Any but the first ends the interpreter.
enum : std::int32_t {
    HOST_OPTION_GIVEN = 0,
    HOST_OPTION_UNKNOWN = 1,
    HOST_OPTION_CUT = 2,  // only the first `size` bytes of the text fit
};

// What AddBandToPageOutputQueuePage() answers.
enum : std::int32_t {
    HOST_BAND_TAKEN = 0,
    HOST_BAND_ALSO_TAKEN = 2,
    HOST_BAND_AGAIN = 3,  // the band must be offered again
};

struct HostOperations {
    // Copies up to `maximum` bytes of the current job. 0: nothing now, after a pause of the thread.
    std::int32_t (*INFread)(void *buffer, std::int32_t maximum);

    // What the languages answer on the host channel. The firmware has no back channel and leaves it
    // empty: then the answers are dropped.
    void (*answer)(const void *data, std::int32_t count);

    // The output of the application personality: takes nothing, answers 0.
    std::int32_t (*INFwrite)(const void *data, std::int32_t count);

    // A message of the interpreter itself to the host ("out of memory").
    void (*JuxioWriteData)(const char *text, std::int32_t length);

    // The interpreter's only memory, or a null `base`. It stays the interpreter's until the host
    // stops it. `size` comes with the size that the interpreter would like.
    void (*INFgetJuxheap)(void **base, std::size_t *size);

    void (*INFprint)(const char *format, std::va_list arguments);  // the console

    std::uint32_t (*JuxioMsecTime)();         // running milliseconds, wrapping at 2^32
    void (*JuxioSleep)(std::uint32_t ticks);  // suspends the thread, 10 ms a tick

    // Lets the host's interrupts and more urgent threads run. Long computations call it for each
    // band, patch or batch of rows.
    void (*interruptPoint)();

    // The value of an option that the host decides, as text without a terminator, and its length.
    std::int32_t (*INFgetOptionValue)(const char *name, char *buffer, std::int32_t size,
                                      std::int32_t *length);

    std::int32_t (*InfGetCancelFlag)();  // not 0 once the user cancelled the job
    void (*InfClearCancelFlag)();

    void (*JuxioInit)(std::int32_t first, std::int32_t second);  // the interpreter starts (1, 0)
    std::int32_t (*EndOfJob)();  // a page language ended its job; answers 0

    // Finished pages. A set holds one page: it is created, the page is added, and the set is
    // complete before the first band comes. A page must be finished before the next is added, also
    // one that was aborted; until then adding gives null, and is tried again. Finishing a page
    // calls `done` for the page and for its set.
    //
    // Bands are bytes, with the leftmost pixel in the highest bits. The five numbers of a set are
    // always 1, 0, 6, 11 and 11, its `data` is null and the `count` of pages 1: they mean nothing
    // to the host.
    PageOutputQueueSet *(*CreatePageOutputQueueSet)(std::int32_t first, std::int32_t second,
                                                    std::int32_t third, std::int32_t fourth,
                                                    std::int32_t fifth, void *data,
                                                    PageOutputQueueCallback done);
    PageOutputQueuePage *(*AddPageToPageOutputQueueSet)(PageOutputQueueSet *set,
                                                        const PageOutputDescription *description,
                                                        std::int32_t count);
    std::int32_t (*CompletePageOutputQueueSet)(PageOutputQueueSet *set);
    std::int32_t (*AddBandToPageOutputQueuePage)(PageOutputQueuePage *page, std::int32_t plane,
                                                 const void *data, std::int32_t count);
    std::int32_t (*FinishPageOutputQueuePage)(PageOutputQueuePage *page);
    void (*AbortPageOutputQueuePage)(PageOutputQueueSet *set);
    void (*DestroyPageOutputQueueSet)(PageOutputQueueSet *set);  // waits for room for the next page

    // The interpreter has ended: 0 after an orderly shut-down, another code after a fault. Its
    // thread must not go on, so this never returns.
    void (*stop)(std::int32_t code);
};

// Installs the operations for all that follows. The record is copied.
void hostInstall(const HostOperations &operations);

const HostOperations &host();

// The default host: a plain process. Its console is the standard error, its options are the
// factory's, it has no data and takes no pages, and its clock moves only when the interpreter looks
// at it or sleeps.
const HostOperations &hostPlain();
