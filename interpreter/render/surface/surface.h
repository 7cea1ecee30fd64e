// surface.h: the planes of pixels that the display list keeps, and the memory they lie in.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "interpreter/render/surface/color_format.h"
#include "interpreter/render/surface/result.h"
#include "interpreter/runtime/records/ref_count.h"

struct CMPRCompressor;
struct PMspace;
struct DLsurfaceData;

enum DLplane : std::uint8_t {
    planeW,
    planeK,
    planeR,
    planeG,
    planeB,
    planeC,
    planeM,
    planeY,
    planeRGB,
    planeBGR,
    planeCMY,
    planeRGBW,
    planeCMYK,
    planeMask = 19,  // one bit a pixel: covered or not

    // No surface has these. DLplaneName() knows them all the same.
    planeMaskBA,
    planeCIEA,
    planeCIEABC,
    planeCIEDEF,
    planeCIEDEFG,
    planeCW,
    planeCRGB,
    planeCIEXYZ,
    planeAlpha,
    planeOpacity,
    planeShape,
    planeRGBGrayBandExtract,
    planeRGBGrayBandDetect,
    planeUnknown
};

const char *DLplaneName(std::uint8_t plane);
const char *DLplaneShortName(std::uint8_t plane);  // "K"; the text lasts until the next call

// The codes of a format's planes, in their order. Empty when the format has none.
std::span<const std::uint8_t> DLFormatPlanes(DLcolorFormat format);

// Hands out the memory of planes: in one piece, or as a chain of segments when it has a
// nextSegment operation. An operation may be missing.
struct DLallocator : RefCountObject {
    // Memory for `currentSize` bytes of a plane. Takes the place of `alloc` where the kind of plane
    // decides on the memory.
    void *(*allocSurfaceData)(DLallocator *allocator, DLsurfaceData *surfaceData, const char *file,
                              int line);
    void *(*alloc)(DLallocator *allocator, std::size_t size, const char *file, int line);

    // Null leaves the memory as it was.
    void *(*realloc)(DLallocator *allocator, void *memory, std::size_t size, const char *file,
                     int line);
    void (*free)(DLallocator *allocator, void *memory, const char *file, int line);

    // Sets the cursor to the bytes of the next segment, of the first one when it is null, and
    // returns their number. After the last segment both are 0.
    std::size_t (*nextSegment)(DLallocator *allocator, void *memory, void **cursor);

    // Moves the memory to a lower address where it can, and returns where it is then.
    void *(*compact)(DLallocator *allocator, void *memory, const char *file, int line);
    PMspace *space;
};

// One plane of pixels. With a compressor, `data` is in that compressor's format.
struct DLsurfaceData {
    std::int16_t width;             // pixels
    std::int16_t height;            // rows
    std::int32_t widthBytes;        // of a row
    std::int32_t uncompressedSize;  // bytes, as the next
    std::int32_t currentSize;
    std::uint8_t plane;  // its code, a DLplane
    void *data;
    DLallocator *allocator;  // null when `data` belongs to nobody
    CMPRCompressor *compressor;
};

constexpr int DL_MAX_PLANES = 5;  // four colours and a mask

// A rectangle of the page with its planes: a band, an image patch or the cell of a pattern.
struct DLsurface {
    std::int16_t left;
    std::int16_t top;
    std::int16_t width;
    std::int16_t height;
    DLcolorFormat colorFormat;
    std::uint8_t numSurfaceData;
    DLsurfaceData surfaceData[DL_MAX_PLANES];

    std::span<DLsurfaceData> planes() { return {surfaceData, numSurfaceData}; }
    std::span<const DLsurfaceData> planes() const { return {surfaceData, numSurfaceData}; }
};

// Bytes of a row that is padded to whole 32-bit words.
constexpr int DLrowBytes(int width, int bitsPerPixel)
{
    return (width * bitsPerPixel + 31) / 32 * 4;
}

// Describes an uncompressed plane.
DLsurfaceData DLSurfaceDataMake(std::uint8_t plane, int width, int height, int widthBytes,
                                void *data = nullptr, DLallocator *allocator = nullptr);

// Replaces the surface's planes by those of its colour format, uncompressed. `data` holds one
// pointer a plane, or is null. DL_INVALIDPARAM when the format has no plane codes.
DLresult DLSurfaceInitPlanes(DLsurface *surface, int width, int height, int widthBytes,
                             void *const *data, DLallocator *allocator);

void DLSurfaceAddPlane(DLsurface *surface, const DLsurfaceData &plane);

// The first plane with this code, or null.
const DLsurfaceData *DLSurfaceFindPlane(const DLsurface *surface, std::uint8_t plane);

// Returns the data of all planes to their allocators. Planes may share one block.
void DLSurfaceFreeData(DLsurface *surface);

// Whether the memory is discontiguous: a chain of segments.
inline bool DLIsDiscoAllocator(const DLallocator *allocator)
{
    return allocator && allocator->nextSegment;
}

// Memory of an allocator, piece by piece. Without an allocator it lies in one.
class DLpieces {
public:
    DLpieces(DLallocator *allocator, void *memory, std::size_t size)
        : allocator(allocator), memory(memory), left(size)
    {
    }

    std::span<std::uint8_t> next();  // empty after `size` bytes, or when the memory ends

private:
    DLallocator *allocator;
    void *memory;
    void *cursor = nullptr;
    std::size_t left;
};

// Copies between memory of two allocators, in one piece or chained.
void DLAllocatorCopy(DLallocator *srcAllocator, void *srcPtr, DLallocator *dstAllocator,
                     void *dstPtr, std::size_t size);
