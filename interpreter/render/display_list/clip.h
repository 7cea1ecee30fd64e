// clip.h: a rectangle, or a 1-bit mask within one, outside of which nothing is drawn.
#pragma once

#include <cstdint>

#include "interpreter/render/surface/allocator.h"
#include "interpreter/render/surface/geometry.h"

// A clip is pushed once. The push narrows it to what it has in common with the enclosing clip, so
// the innermost clip alone says what is visible.
struct DLclip : RefCountObject {
    ~DLclip();

    // Column 0 of the mask: the left edge, rounded down to a multiple of 32.
    int maskLeft() const { return box.xMin & ~31; }
    std::uint32_t *maskRow(int y) const { return mask + (y - box.yMin) * (widthBytes / 4); }

    DLbox box;
    std::uint32_t *mask;       // null, or a block of DLAllocatorAlloc() that goes with the clip
    int widthBytes;            // of a mask row, a multiple of 4
    RefPtr<DLclip> prev;       // the enclosing clip
    RefPtr<DLclip> maskOwner;  // set when `mask` points into that clip's mask
};

// These answer null when memory is short.
RefPtr<DLclip> DLClipCreate(PMspace *space, const DLbox &box);
RefPtr<DLclip> DLClipCreateMasked(PMspace *space, const DLbox &box);  // with a mask of zeros

// Links `clip` to `prev` and narrows it. Does nothing without `prev`, or when `clip` is linked.
void DLClipIntersect(DLclip *clip, DLclip *prev);
