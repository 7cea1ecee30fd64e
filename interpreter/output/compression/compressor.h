// compressor.h: shrinks the planes that wait for printing, and expands them again.
//
// All compressors here are lossless. A plane keeps a pointer to the compressor that shrank it, and
// only that one can expand it.
#pragma once

#include <cstdint>

#include "interpreter/render/surface/color_format.h"
#include "interpreter/render/surface/surface.h"

// Its operations are called through the functions below. A score of 0 refuses the plane.
// `lossyAllowed`, `format` and `flag` are for compressors of other kinds: those here don't read
// them.
struct CMPRCompressor : RefCountObject {
    std::uint32_t (*evaluate)(CMPRCompressor *compressor, int lossyAllowed, DLcolorFormat format,
                              const DLsurfaceData *surfaceData, int *numSurfaceData, int flag);
    std::int32_t (*compress)(CMPRCompressor *compressor, DLcolorFormat format,
                             DLsurfaceData *surfaceData, int numSurfaceData,
                             DLallocator *const *allocatorList, int mayReplace);
    std::int32_t (*decompress)(CMPRCompressor *compressor, DLcolorFormat format,
                               const DLsurfaceData *surfaceData, void *decompressBuffer,
                               std::uint32_t decompressOffset, std::uint32_t decompressSize);
    const char *name;
};

// A list ends at its first null.
constexpr int CMPR_LIST_DIM = 8;
using CMPRcompressorList = CMPRCompressor * [CMPR_LIST_DIM + 1];

// Make and drop the standard compressors. Returns 0, or 1 when memory is short.
int cmprprolog();
void cmprepilog();

// The places of the standard compressors in a list that has no others.
enum CMPRstandardCompressor { CMPR_LZW, CMPR_ADAPTIVE, CMPR_DEFRAGMENT };

// Appends the standard compressors to a list, with a reference to each.
void CMPRGetStandardCompressors(CMPRcompressorList &compressors);

// These neither take nor drop a reference.
void CMPRAddCompressor(CMPRcompressorList &compressors, CMPRCompressor *compressor);
void CMPRRemoveCompressor(CMPRcompressorList &compressors, CMPRCompressor *compressor);

// The compressor with the best score for the first of the `numSurfaceData` planes, or null when
// none takes it. `numSurfaceData` becomes the number of planes that it takes together.
CMPRCompressor *CMPRChooseCompressor(const CMPRcompressorList &compressors, int lossyAllowed,
                                     DLcolorFormat format, const DLsurfaceData *surfaceData,
                                     int *numSurfaceData, int flag);

// Returns the new size, or 0 when the planes are as they were. `allocatorList` ends with a null.
// With `mayReplace` the old bytes may be overwritten and freed; without it they stay, and are the
// caller's to free.
std::int32_t CMPRCompressSurfaceData(CMPRCompressor *compressor, DLcolorFormat format,
                                     DLsurfaceData *surfaceData, int numSurfaceData,
                                     DLallocator *const *allocatorList, int mayReplace);

// Returns the number of bytes written. It has failed when that isn't the plane's uncompressed size,
// which is also the `decompressSize` to pass. The offset must be 0.
std::int32_t CMPRDecompressSurfaceData(CMPRCompressor *compressor, DLcolorFormat format,
                                       const DLsurfaceData *surfaceData, void *decompressBuffer,
                                       std::uint32_t decompressOffset,
                                       std::uint32_t decompressSize);
