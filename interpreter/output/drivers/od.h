// od.h: output drivers, to which the renderer hands its pages band by band.
#pragma once

#include <cstdint>

struct physQueue;  // a page on its way to the engine (interpreter/output/queue)

// Numbers of drivers.
constexpr int OD_PAGE_OUTPUT_QUEUE = 1024;  // hands pages to the host
constexpr int OD_NULL = 128;                // counts and drops them

// What a driver says of itself. Only `devMask` is read; a trace also prints `capacity`.
struct ODconfig {
    std::uint32_t format;
    std::uint32_t devMask;  // the bits below, and others that nobody reads
    std::uint32_t capabilities[2];
    std::uint32_t capacity;
    std::uint32_t reserved1;
    std::uint32_t count;
    std::uint32_t reserved2;
};

constexpr int ENG_K_PLANE = 0;      // the only plane of a page
constexpr int OD_RESOLUTION = 600;  // dots per inch, of every page

// Bits of devMask. The first four are for bits a pixel.
constexpr std::uint32_t ONE_BIT_ABLE = 0x1;
constexpr std::uint32_t TWO_BIT_ABLE = 0x2;
constexpr std::uint32_t FOUR_BIT_ABLE = 0x4;
constexpr std::uint32_t EIGHT_BIT_ABLE = 0x8;
constexpr std::uint32_t OD_ALL_DEPTHS =
    ONE_BIT_ABLE | TWO_BIT_ABLE | FOUR_BIT_ABLE | EIGHT_BIT_ABLE;
constexpr std::uint32_t ONE_PLANE_READY = 0x10;
constexpr std::uint32_t OD_PLANES = 0x70;  // all bits for numbers of planes
constexpr std::uint32_t OD_ASYNCHRONOUS = 0x100;

// Travels with the callbacks of a page.
struct ODpageDone {
    physQueue *page;
    std::int32_t lines;  // queued so far; the renderer counts them
};

// A band that the driver has taken.
struct ODbandDone {
    ODpageDone *pageDone;
    const void *data;
    std::int32_t lines;
    std::int32_t rowBytes;   // whole 32-bit words
    std::int32_t lineBytes;  // of a row with one bit a pixel
    std::int32_t status;     // always 0
    physQueue *page;
};

// What the renderer gives to a driver at the start of a page. Drivers call `done`; the others are
// for engines that can fail.
struct ODpageCallbacks {
    void (*done)(ODpageDone *);
    void (*abort)(ODpageDone *);
    void (*postEvent)(ODpageDone *, int event);
    void (*release)(ODpageDone *);
    void (*forget)(ODpageDone *);
};

// Also the renderer's: drivers call it for each band that they have taken. It returns `result`.
using ODbandQueued = int (*)(ODbandDone *band, int result);

// What a driver may know of its installation.
struct ODenvironment {
    int selected;  // the number of the driver that prints
};

// What a driver does. Only the result of getconfig() is ever read.
struct ODdriverOps {
    void (*startup)(const ODenvironment *environment);
    void (*shutdown)();
    int (*getconfig)(const ODconfig **config);  // not 0 while the driver runs
    int (*startpage)(physQueue *page, const ODpageCallbacks *done, ODbandQueued bandDone);
    void (*startbanding)(physQueue *page);
    void (*finishbanding)(physQueue *page);

    // A band is `lines` rows of words, as the renderers make them, of `width` pixels with `depth`
    // bits. queueband() may overwrite it.
    int (*queueband)(physQueue *page, void *data, int lines, int width, int depth, int plane);
    // For bands that begin `left` pixels from the edge. The renderer makes none, so it may be null.
    int (*queueclippedband)(physQueue *page, const void *data, int lines, int width, int left,
                            int depth, int plane);
    void (*abortbanding)(physQueue *page);
    void (*abortpage)(physQueue *page);
};

constexpr std::uint32_t OD_TRACE_INSTALL = 0x40;  // in the mask of DBGOUTPUTDRIVER

// The registry. Numbers of drivers that aren't installed stop the interpreter, except where a
// result says so.
int ODPrologue(int numDrivers, int current);  // 0, or -1 when memory is short
void ODEpilogue();

// Starts the driver. Returns 0.
int ODInstall(int driver, const char *name, const ODenvironment *environment,
              const ODdriverOps *operations);
void ODUninstall(int driver);      // shuts it down
int ODValidateDriver(int driver);  // 0 when installed
const char *ODGetName(int driver);
const ODdriverOps *ODGetVector(int driver);
const ODconfig *ODGetConfig(int driver);
void ODSetDriver(int driver);
int ODGetDriver();  // the driver of new jobs
int ODGetDriverCount();

struct ODdriverEntry;
const ODdriverEntry *ODFindDriver(int driver);  // null when it isn't installed

// Walk through the installed drivers. `driver` gets the number of the one that is returned.
const ODdriverEntry *ODFirstDriver(int *driver);
const ODdriverEntry *ODNextDriver(const ODdriverEntry *entry, int *driver);

// The drivers of this printer. First the default is selected (and -help answered), then the switch
// -O may select another, and then that one alone is installed. Each returns 0, or -1 when it fails.
int startupOutputDrivers1(int argc, char *argv[]);
int startupOutputDrivers2(int argc, char *argv[]);
int installAllDrivers();
void uninstallAllDrivers();

// Lists the kinds of pages that this printer makes.
void simulatedDevicesList();
