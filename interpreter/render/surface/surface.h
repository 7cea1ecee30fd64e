// surface.h: the planes of pixels that the display list keeps, and the memory they lie in.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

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

// Hands out the memory of planes: in one piece, or as a chain of segments when it has a
// nextSegment operation. An operation may be missing.
struct DLallocator : RefCountObject {
    void *(*allocSurfaceData)(DLallocator *allocator, DLsurfaceData *surfaceData, const char *file,
                              int line);
    void *(*alloc)(DLallocator *allocator, std::size_t size, const char *file, int line);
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
    std::int16_t width;   // pixels
    std::int16_t height;  // rows
    std::int32_t widthBytes;
    std::int32_t uncompressedSize;
    std::int32_t currentSize;
    std::uint8_t plane;
    void *data;
    DLallocator *allocator;  // null when `data` belongs to nobody
    CMPRCompressor *compressor;
};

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
