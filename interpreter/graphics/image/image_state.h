// image_state.h: an image while it is drawn, for the sources of this module.
//
// There are three methods:
//
//     transform   the page is cut into patches, which are sampled at the device's resolution
//     bypass      patches hold the source's own pixels, and the band renderer enlarges them
//     fast fill   for huge pixels: areas of one colour are filled as shapes
//
// All device coordinates here are pixels of the page bitmap.
#pragma once

#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/image/image.h"
#include "interpreter/graphics/image/mapping.h"
#include "interpreter/graphics/image/source_rows.h"
#include "interpreter/render/display_list/context.h"
#include "interpreter/render/screens/screen.h"

// Levels of the trace mask of DBGSHAREDIMAGE. Three of them change what is drawn.
constexpr std::uint32_t IMG_TRACE_DRAWING = 0x2;
constexpr std::uint32_t IMG_TRACE_MAPPING = 0x4;
constexpr std::uint32_t IMG_ALWAYS_TRANSFORM = 0x10;
constexpr std::uint32_t IMG_TRACE_SUMMARY = 0x20;
constexpr std::uint32_t IMG_TRACE_PATCH_LIST = 0x40;
constexpr std::uint32_t IMG_TRACE_POSTSCRIPT = 0x80;  // the patches as a PostScript page
constexpr std::uint32_t IMG_BLACK_BYPASS_PATCHES = 0x400;
constexpr std::uint32_t IMG_BLACK_TRANSFORMED_PATCHES = 0x800;

enum IMGmethod : std::uint8_t { IMG_TRANSFORM, IMG_BYPASS, IMG_FAST_FILL };

struct IMGpatch {
    DLbox device;
    DLbox source;  // what it samples
};

struct IMGstate : IMGsetupParams {
    PDIstate *state;
    IMGmapping mapping;
    IMGmethod method = IMG_TRANSFORM;
    int depth = 1;  // of the patches' planes
    RefPtr<DLScreen> threshold;

    PDIowned<IMGpatch[]> patchrec;
    std::span<IMGpatch> patchptr;  // those not drawn yet, by their first source row

    IMGsourceRows pixarray;
    int linesread = 0;

    // For one row of a transformed patch: the ink of each pixel, and the source column that it
    // comes from, or the source row when the image is sideways.
    PDIowned<std::uint8_t[]> samples;
    PDIowned<std::int32_t[]> indexes;

    IMGshortage shortage = IMG_NO_DRAWING;

    // Notes what an allocation was for, and gives the result that reports its failure.
    DLresult fail(IMGshortage what)
    {
        shortage = what;
        return DL_ALLOCFAIL;
    }
};

// The ink of sample x in a source row, 0 to 255.
constexpr std::uint8_t IMGsample(IMGsourceMode mode, const std::uint8_t *row, int x)
{
    if (mode == IMGSrc8Bit)
        return row[x];
    bool is_set = row[x >> 3] & 0x80 >> (x & 7);
    return is_set ? 255 : 0;
}

// Both boxes include their ends.
inline PDIibox IMGdeviceSpace(const IMGstate &image, const DLbox &pixels)
{
    auto [x, y] = image.state->CurrentDevice.origin;
    return {pixels.xMin + x, pixels.yMin + y, pixels.xMax + x, pixels.yMax + y};
}

// setup.cpp.
void IMGSetup(IMGstate &image);                // chooses the method
DLresult IMGSelectTransform(IMGstate &image);  // builds the patch table and the buffers

// Cuts the patches that are left to the rows that have come.
void IMGremapPatches(IMGstate &image);

// patches.cpp: draws a patch whose source rows are all held.
DLresult IMGDrawPatch(IMGstate &image, const IMGpatch &pt);

// fast_fill.cpp: the same, for IMG_FAST_FILL.
constexpr int IMG_FAST_FILL_ROWS = 128;  // of the source in a patch, at most
bool IMGFastFillSupported(PDIstate *state);
DLresult IMGFastFill(IMGstate &image, const IMGpatch &pt);

// kernels.cpp: fills the planes of a transformed patch.
struct IMGpatchRows {
    DLsurfaceData *plane;  // image.depth bits a pixel
    DLsurfaceData *mask;   // the pixels that aren't white; may be null
    DLclip *shadow;        // the pixels that the source covers; may be null
};
void IMGTransformPatch(const IMGstate &image, const IMGpatch &pt, const IMGpatchRows &to);

// report.cpp: print what the trace mask asks for.
void IMGreport(const IMGstate &image);
void imgTracePatch(const IMGstate &image, const IMGpatch &pt);
