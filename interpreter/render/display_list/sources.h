// sources.h: the objects that bring their own pixels: glyphs and image patches.
//
// Both must stay as they are once they are drawn, since bands keep them until the page is printed.
#pragma once

#include <cstdint>

#include "interpreter/render/surface/allocator.h"

// A 1-bit glyph: rows of words, the leftmost pixel in bit 31, 1 is ink. The font store's
// characters derive from it and set their own release operation.
struct DLchar : RefCountObject {
    std::uint32_t *bits;
    std::uint16_t width;
    std::uint16_t height;
    std::uint16_t widthBytes;  // a multiple of 4

    // When set, it writes the rows (`size` bytes) into `buffer`, and `bits` isn't read. It returns
    // 0 when it fails.
    int (*produceBits)(const DLchar *glyph, void *buffer, std::uint32_t size);
};

// A blank glyph with its rows in the same block, or null.
RefPtr<DLchar> DLCharCreate(PMspace *space, int width, int height);

// Flags of a patch. The orientation is the number of quarter turns, counterclockwise, by which the
// colour planes are turned: after one, their last column is the top row on the page.
constexpr std::uint16_t DLPATCH_ORIENTATION = 0x3;
constexpr std::uint16_t DLPATCH_BITONAL = 0x4;  // it has no colours but black and white
constexpr std::uint16_t DLPATCH_BYPASS = 0x8;   // only noted: its planes hold the image's own rows

// A rectangle of an image. `surface` gives its place on the page and holds
//   - a planeK plane of 1, 2 or 8 bits, as `surface.colorFormat` says, or
//   - a planeMask plane, which is the source, or
//   - both; then the mask says which pixels belong to the patch.
// Each plane is scaled to the rectangle, and its first pixel lies in a corner of the rectangle,
// whatever the position on the page. Masks are never turned. Rows of 1 and 2 bits are whole words.
// The planes' data goes back to their allocators with the patch.
struct DLpatchSource : RefCountObject {
    ~DLpatchSource() { DLSurfaceFreeData(&surface); }

    std::uint16_t flags;
    DLsurface surface;
};

// A patch without planes, or null.
RefPtr<DLpatchSource> DLPatchCreate(PMspace *space);
