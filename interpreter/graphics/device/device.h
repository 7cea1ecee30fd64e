// device.h: the output device of a state: its size, its pixels, and the context that is drawn into.
//
// A language sets type, resolution and dimensions. The first drawing then creates the context, and
// the end of the page takes it away (page_context.h). Device space has its own origin: pixel (0, 0)
// of the page bitmap lies at `origin`.
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/matrix.h"
#include "interpreter/render/display_list/context.h"

struct PDIpageInfo;

enum PDIdeviceType : int {
    DEV_NONE,  // paths aren't painted
    DEV_MASK,  // a bitmap of one bit a pixel
    DEV_PAGE,
    DEV_NULL,        // drawings leave no marks
    DEV_INSIDENESS,  // tells whether they cover a point (render/display_list/insideness.h)
    DEV_HATCH,       // finds where hatch lines cross them (render/display_list/hatch.h)
};

constexpr std::uint32_t DEV_MERGES_SPANS = 1;  // the scan converter may send trapezons

enum PDIresetReason { PDI_RESET_BEFORE_JOB, PDI_RESET_AFTER_JOB };

struct PDIdevice {
    PDIdeviceType type = DEV_NONE;
    PDImatrix baseMatrix;  // what the CTM is reset to
    std::int32_t PageWidth = 0;
    std::int32_t PageHeight = 0;
    std::int32_t requestedBandHeight = 0;  // 0 for the default
    std::int32_t BandHeight = 0;
    std::int32_t bandCount = 0;
    DLcolorFormat deviceColorFormat = colorFormatIllegal;  // of its pixels
    DLcolorFormat dlColorFormat = colorFormatIllegal;      // of the colours that the context takes
    RefPtr<DLcontext> context;

    PDIpoint resolution{};  // dots per inch
    PDIpoint tolerance{};   // smaller differences of coordinates don't count in fills and clips
    PDIipoint origin{};
    std::uint32_t flags = 0;

    // Optional. dimensionsHook refuses the dimensions by returning false; PCL XL doesn't ask it.
    void (*resetHook)(PDIstate *state, PDIresetReason reason) = nullptr;
    bool (*dimensionsHook)(const PDIdevice &device, void *pageData) = nullptr;
};

enum PDIdimensionsResult {
    PDI_DIMENSIONS_OK,
    PDI_DIMENSIONS_FAILED,    // no memory, or the hook has refused them
    PDI_DIMENSIONS_OVERFLOW,  // beyond DEVCOORD_MAX: nothing has changed
};

// Sets the size, drops the context, and resets origin, CTM and clip. Mask, insideness and hatch
// devices get their new context at once; `pageData` is the bitmap of a mask.
PDIdimensionsResult PDIRdimensions(PDIstate *state, int width, int height, DLcolorFormat format,
                                   const PDImatrix &baseMatrix, void *pageData = nullptr);

void PDIRsetResolution(PDIstate *state, PDIpoint dotsPerInch);
void PDIRsetOrigin(PDIstate *state, PDIipoint origin);
void PDIRsetupBands(PDIstate *state);  // for the current height

void gsSetRenderFormat(PDIstate *state, DLcolorFormat format);  // sets deviceColorFormat
void gsSetDeviceFormat(PDIstate *state, DLcolorFormat format);  // sets dlColorFormat

// The page bitmap in device space; right and bottom are exclusive.
PDIibox PDIRpageBox(const PDIstate *state);

bool PDIRhasContext(const PDIstate *state);  // for a page: whether it has marks
bool PDIRcreatecontext(PDIstate *state);     // there must be none; false when memory is lacking
DLcontext *PDIRcontext(PDIstate *state);     // the one there is, or a new one, or null

// Replaces the context. There is none afterwards if the state's callback refuses this one.
void PDIRinstallContext(PDIstate *state, RefPtr<DLcontext> context);

// Stops the page and hands it out. Null when that fails.
RefPtr<DLcontext> PDIFinishPage(PDIstate *state);

// Leaves DEV_NONE without a context. After a job, the reset hook is called, if there is one.
void PDIdevreset(PDIstate *state, PDIresetReason reason);

// The copy keeps the context alive until it is restored or goes out of scope.
PDIdevice PDIdevsave(const PDIstate *state);
void PDIdevrestore(PDIstate *state, PDIdevice saved);

// What the page queue is told about the page.
PDIpageInfo PDIRgetPageInfo(const PDIstate *state, bool blank, bool simplex, bool backSide);
