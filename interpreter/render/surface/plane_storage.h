// plane_storage.h: keeping planes small while they wait, and reading them however they are kept.
#pragma once

#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/render/surface/allocator.h"

// Compresses a plane with the standard compressor that suits it best. False when the plane stays as
// it was: compressed already, without an allocator, or nothing makes it smaller.
bool DLCompressPlane(DLcolorFormat format, DLsurfaceData *plane, bool lossyAllowed = false);

// Moves a plane out of a buffer that was only lent to it (DLBMBandAllocator), into the
// interpreter's own memory. Does nothing when it lies there already. False when memory is short:
// the plane stays in the buffer then.
bool DLMakePlanePermanent(DLsurfaceData *plane);

// Writes the `uncompressedSize` bytes of a plane to `buffer`. Returns DL_SUCCESS, or
// DL_DECOMPRESSFAIL after a warning that names the `caller`.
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
