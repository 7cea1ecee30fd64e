// pattern.h: a cell of pixels that fills shapes.
//
// The cell repeats from the pattern origin, and each repetition down the page lies `rowShift`
// pixels further right. A pattern with a grid step is placed on that grid instead. A pattern must
// stay as it is while a page holds it (while its count is above its maker's references).
#pragma once

#include <cstdint>

#include "interpreter/render/display_list/context.h"
#include "interpreter/render/screens/tile.h"

enum DLtilingMode : std::uint8_t {
    DLTILING_OPAQUE,  // where copies overlap, the later one shows
    DLTILING_EXACT,   // each copy reaches to the next one, and comes from `tileVariants`
    DLTILING_MASKED   // the later copy shows only where its mask is set
};

// Copy i of an axis lies at the integer part of origin + i * |step|, for i >= 0. Values have 16
// fraction bits. With a negative step the copies of that axis are laid from the last to the first.
struct DLpatternGrid {
    std::int32_t originX;
    std::int32_t originY;
    std::int32_t stepX;
    std::int32_t stepY;
    DLtilingMode tilingMode;

    bool isUsed() const { return stepX != 0 || stepY != 0; }
};

// A plane of the pattern as a renderer has laid it out, kept for the next band.
struct DLpatternCache {
    struct Key {
        DLcolorFormat colorFormat;
        std::uint8_t plane;
        int originX;
        int originY;
        std::uint32_t screenId;  // 0 when the screen makes no difference

        bool operator==(const Key &) const = default;
    };

    Key key;
    RefPtr<DLTile> tile;
};

struct DLpatternDesc : RefCountObject {
    ~DLpatternDesc() { DLSurfaceFreeData(&patternSurface); }

    bool hasSurface() const { return patternSurface.numSurfaceData > 0; }

    // The bytes of row y of the planeK plane, and the words of row y of the planeMask plane.
    std::uint8_t *colorRow(int y) const;
    std::uint32_t *maskRow(int y) const;

    // A planeK plane of 8 bits (0 is white), a planeMask plane (1 is opaque), or both. Without the
    // first the pattern is white until SetFillPatternColor() gives it a colour.
    DLsurface patternSurface;

    // Instead of a surface: a build context that draws the cell, at its first use.
    RefPtr<DLcontext> context;

    std::int16_t width;
    std::int16_t height;
    std::int16_t rowShift;
    bool isNeutral = true;  // it holds only greys
    DLpatternGrid grid;

    // For DLTILING_EXACT, planeK planes of the four sizes that a copy can have: bit 0 of the index
    // is set when it is wider than the integer part of the step, and bit 1 when it is taller. They
    // must outlive the pattern.
    const DLsurfaceData *tileVariants[4];

    DLpatternCache cacheList[6];  // the most recently used first
};

// A pattern of 32 by 32 pixels that has neither a surface nor a context, or null.
RefPtr<DLpatternDesc> DLPatternCreate(PMspace *space);

enum DLpatternPlanes { DLPATTERN_COLOR = 1, DLPATTERN_MASK = 2, DLPATTERN_COLOR_AND_MASK = 3 };

// Replaces the surface by one with these planes, filled with zeros. After DL_ALLOCFAIL, or
// DL_INVALIDPARAM for a size outside 1 to 32767, the pattern has no surface.
DLresult DLPatternAllocate(DLpatternDesc *pattern, int width, int height, DLpatternPlanes planes);

// Adds a planeMask plane, filled with zeros, to a surface that has only a planeK plane.
// DL_ALLOCFAIL leaves it as it was.
DLresult DLPatternAddMask(DLpatternDesc *pattern);

// Frees the surface and the tiles that were made from it.
void DLPatternClear(DLpatternDesc *pattern);
