/*
 * Makes, fills with zeros and clears the pixel planes of fill patterns, and finds rows in them by
 * plane code. DLPatternAllocate() builds a surface aside and installs it last, while
 * DLPatternAddMask() extends the installed one. Replacing a surface goes through DLPatternClear(),
 * so tiles made from the old pixels go with them.
 */
#include "interpreter/render/display_list/pattern.h"

#include <cstring>

namespace {

constexpr int default_size = 32;

// The caller must keep y within the surface's height; only the plane is checked.
void *row_of(const DLsurface &surface, std::uint8_t code, int y)
{
    const DLsurfaceData *plane = DLSurfaceFindPlane(&surface, code);
    DBGassert(plane != nullptr);
    return static_cast<std::uint8_t *>(plane->data) + y * plane->widthBytes;
}

bool add_plane(DLsurface &surface, std::uint8_t code, int depth)
{
    DLsurfaceData plane =
        DLSurfaceDataMake(code, surface.width, surface.height, DLrowBytes(surface.width, depth));
    if (!DLAllocatePlane(&DLflatAllocator, &plane))
        return false;
    // Zeros are white in planeK and see-through in planeMask.
    std::memset(plane.data, 0, plane.currentSize);
    DLSurfaceAddPlane(&surface, plane);
    return true;
}

}  // namespace

std::uint8_t *DLpatternDesc::colorRow(int y) const
{
    return static_cast<std::uint8_t *>(row_of(patternSurface, planeK, y));
}

std::uint32_t *DLpatternDesc::maskRow(int y) const
{
    return static_cast<std::uint32_t *>(row_of(patternSurface, planeMask, y));
}

RefPtr<DLpatternDesc> DLPatternCreate(PMspace *space)
{
    auto pattern = DLConstruct<DLpatternDesc>(
        DLAllocatorAlloc(space, sizeof(DLpatternDesc), DLALLOC_RESOURCE));
    if (pattern)
        pattern->width = pattern->height = default_size;
    return pattern;
}

DLresult DLPatternAllocate(DLpatternDesc *pattern, int width, int height, DLpatternPlanes planes)
{
    // Done before the size check, so that a refused size leaves no surface either.
    DLPatternClear(pattern);
    if (width <= 0 || height <= 0 || width > INT16_MAX || height > INT16_MAX)
        return DL_INVALIDPARAM;
    // An allocation may render bands that use the pattern, so it gets the surface when it is whole.
    DLsurface surface{};
    surface.width = static_cast<std::int16_t>(width);
    surface.height = static_cast<std::int16_t>(height);
    surface.colorFormat = planes & DLPATTERN_COLOR ? colorFormatK8 : colorFormatK1;
    if ((planes & DLPATTERN_COLOR && !add_plane(surface, planeK, 8)) ||
        (planes & DLPATTERN_MASK && !add_plane(surface, planeMask, 1))) {
        // The colour plane may exist when the mask plane fails, and so far only this local surface
        // knows of it.
        DLSurfaceFreeData(&surface);
        return DL_ALLOCFAIL;
    }
    DLPatternClear(pattern);  // such a band may have drawn the pattern's context into a surface
    pattern->patternSurface = surface;
    pattern->width = surface.width;
    pattern->height = surface.height;
    return DL_SUCCESS;
}

DLresult DLPatternAddMask(DLpatternDesc *pattern)
{
    // The surface is touched only after the allocation has succeeded, so a failure changes
    // nothing.
    return add_plane(pattern->patternSurface, planeMask, 1) ? DL_SUCCESS : DL_ALLOCFAIL;
}

void DLPatternClear(DLpatternDesc *pattern)
{
    DLSurfaceFreeData(&pattern->patternSurface);
    // Forgets the freed planes, since the destructor frees this surface again and hasSurface()
    // counts them.
    pattern->patternSurface = {};
    for (DLpatternCache &entry : pattern->cacheList)
        entry = {};
}
