// mapping.h: where an image lies on the page, and which sample each pixel there takes.
//
// The source position of a pixel is that of the box's first pixel plus whole steps, all in fixed
// point. So it is exact: a patch's corners bound its samples, and patches meet without a seam.
#pragma once

#include <cstdint>
#include <optional>

#include "interpreter/graphics/device/matrix.h"
#include "interpreter/render/surface/geometry.h"

using IMGfixed = std::int64_t;  // 32 fraction bits
using IMGposition = PDIpointOf<IMGfixed>;

constexpr IMGfixed IMG_ONE = IMGfixed{1} << 32;

constexpr int IMGfloor(IMGfixed value)
{
    return static_cast<int>(value >> 32);
}

struct IMGmapping {
    PDIdmatrix Xform;  // from the source to the page bitmap
    PDIdmatrix inverseXform;
    DLbox source;  // all samples
    DLbox box;     // the pixels of the page that the image may touch

    bool isOrthogonal;  // its edges run along the device's axes
    bool isSideways;    // and its rows run down or up the page

    // In the source: the centre of the box's first pixel, and the steps to its neighbours.
    IMGposition origin;
    IMGposition perDX;  // one pixel to the right
    IMGposition perDL;  // one line down

    IMGposition positionOf(int x, int y) const;

    // The samples from the least to the greatest that these pixels of the box reach, inside the
    // source or not.
    DLbox reach(const DLbox &device) const;

    // The same within the source. Empty when the pixels miss it.
    DLbox sourceOf(const DLbox &device) const;

    // The pixels whose centres lie in the box around these samples, on the page or not.
    DLbox deviceOf(const DLbox &samples) const;
};

// None when nothing of the image shows in `page`, or when the matrix is singular or out of range.
std::optional<IMGmapping> IMGComputeMapping(PDIdmatrix Xform, int swidth, int sheight,
                                            const DLbox &page);
