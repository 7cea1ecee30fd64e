// Small planes gain little from compression: they move to where they leave less of a gap.

#include "interpreter/output/compression/standard.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

// Planes of fewer bytes are small.
constexpr std::int32_t small_mask = 512;
constexpr std::int32_t small_plane = 1024;
// The highest value of its type, so no other compressor can outbid it.
constexpr std::uint32_t best_score = ~0u;

// Needs an allocator that can move blocks. A plane that is already compressed is accepted too, and
// is measured by its uncompressed size.
std::uint32_t evaluate(CMPRCompressor *, int, DLcolorFormat, const DLsurfaceData *surfaceData,
                       int *numSurfaceData, int)
{
    if (!surfaceData->data || !surfaceData->allocator || !surfaceData->allocator->compact)
        return 0;
    *numSurfaceData = 1;
    std::int32_t limit = surfaceData->plane == planeMask ? small_mask : small_plane;
    return surfaceData->uncompressedSize < limit ? best_score : 0;
}

// Returns the unchanged size when the plane has moved, and 0 when it stayed where it was.
std::int32_t compress(CMPRCompressor *compressor, DLcolorFormat, DLsurfaceData *surfaceData, int,
                      DLallocator *const *, int mayReplace)
{
    // A move gives up the old place, which is a replacement.
    if (!mayReplace)
        return 0;
    DLallocator *allocator = surfaceData->allocator;
    DBGassert(allocator != nullptr && surfaceData->data != nullptr);
    if (!allocator->compact)
        return 0;
    void *moved = allocator->compact(allocator, surfaceData->data, __FILE__, __LINE__);
    // The same address means that nothing was gained, so the plane is not marked with this
    // compressor.
    if (moved == surfaceData->data)
        return 0;
    surfaceData->data = moved;
    if (!surfaceData->compressor)  // else the data are that compressor's, which must expand them
        surfaceData->compressor = compressor;
    return surfaceData->currentSize;
}

// Only copies, since the bytes were never encoded. It hands out the whole plane at once, from
// offset 0.
std::int32_t decompress(CMPRCompressor *, DLcolorFormat, const DLsurfaceData *surfaceData,
                        void *decompressBuffer, std::uint32_t decompressOffset,
                        std::uint32_t decompressSize)
{
    DBGassert(decompressBuffer != nullptr);
    DBGassert(decompressOffset == 0);
    DBGassert(decompressSize == static_cast<std::uint32_t>(surfaceData->currentSize));
    // The plane may lie in segments, so its own allocator must guide the copy; null stands for the
    // plain buffer.
    DLAllocatorCopy(surfaceData->allocator, surfaceData->data, nullptr, decompressBuffer,
                    decompressSize);
    return surfaceData->currentSize;
}

}  // namespace

CMPRCompressor *CMPRCompressorCreateRealloc()
{
    auto *compressor = bitfieldNew<CMPRCompressor>();
    // Starts with one reference, held by the caller. Without memory the result is null.
    if (compressor)
        *compressor = {{1, CMPRCompressorDestroy}, evaluate, compress, decompress, "Defragment"};
    return compressor;
}
