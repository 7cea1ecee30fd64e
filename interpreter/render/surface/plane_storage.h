// plane_storage.h: keeping planes small while they wait, and reading them however they are kept.
#pragma once

#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/render/surface/allocator.h"

// Gives an uncompressed plane to the standard compressor with the best score. False when the plane
// is as it was.
bool DLCompressPlane(DLcolorFormat format, DLsurfaceData *plane, bool lossyAllowed);

// Copies a plane into memory that it may keep, and frees the old. False when there is none.
bool DLMakePlanePermanent(DLsurfaceData *plane);

// Writes the `uncompressedSize` bytes of a plane to `buffer`. `caller` names itself in warnings.
DLresult DLExpandPlane(DLcolorFormat format, const DLsurfaceData &plane, void *buffer,
                       const char *caller);

// Memory for the length of one operation: one of the buffer manager's, or else a free block.
// Taking it never reclaims memory, so nothing that the caller is reading moves.
class DLscratchBuffer {
public:
    DLscratchBuffer() = default;
    DLscratchBuffer(const DLscratchBuffer &) = delete;
    ~DLscratchBuffer();

    void *take(BMclass bufferClass, std::size_t size);  // once; null when there is none

private:
    void *buffer = nullptr;
    bool is_managed = false;
};
