#include "interpreter/output/compression/compressor.h"

#include <algorithm>
#include <iterator>

#include "interpreter/output/compression/standard.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr std::uint32_t trace_planes = 0x8000;

CMPRcompressorList cmprStandardCompressors;

// The first empty slot.
CMPRCompressor **end_of(CMPRcompressorList &compressors)
{
    return std::find(compressors, compressors + CMPR_LIST_DIM, nullptr);
}

void print_planes(const DLsurfaceData *planes, int count, std::int32_t DLsurfaceData::*size)
{
    for (int i = 0; i < count; ++i)
        BIOSprintf("\tPlane %s at %p size %u\n", DLplaneName(planes[i].plane), planes[i].data,
                   planes[i].*size);
}

}  // namespace

int cmprprolog()
{
    static constexpr struct {
        CMPRCompressor *(*create)();
        const char *name;
    } standard[] = {
        // in the order of CMPRstandardCompressor
        {CMPRLZWCompressorCreate, "CMPRLZWCompressorCreate"},
        {CMPRAdaptiveCompressorCreate, "CMPRAdaptiveCompressorCreate"},
        {CMPRCompressorCreateRealloc, "CMPRCompressorCreateRealloc"},
    };
    std::fill(std::begin(cmprStandardCompressors), std::end(cmprStandardCompressors), nullptr);
    for (const auto &[create, name] : standard) {
        CMPRCompressor *compressor = create();
        if (!compressor) {
            DBGwarn(DBGCOMPRESSION, "failure in %s\n", name);
            cmprepilog();
            return 1;
        }
        CMPRAddCompressor(cmprStandardCompressors, compressor);
    }
    return 0;
}

void cmprepilog()
{
    for (CMPRCompressor *&compressor : cmprStandardCompressors) {
        if (compressor)
            RefCountRemove(compressor);
        compressor = nullptr;
    }
}

void CMPRGetStandardCompressors(CMPRcompressorList &compressors)
{
    CMPRCompressor **slot = end_of(compressors);
    for (CMPRCompressor *compressor : cmprStandardCompressors) {
        if (!compressor || slot == compressors + CMPR_LIST_DIM)
            break;
        RefCountAdd(compressor);
        *slot++ = compressor;
    }
    *slot = nullptr;
}

void CMPRAddCompressor(CMPRcompressorList &compressors, CMPRCompressor *compressor)
{
    CMPRCompressor **slot = end_of(compressors);
    DBGassert(slot < compressors + CMPR_LIST_DIM);
    slot[0] = compressor;
    slot[1] = nullptr;
}

void CMPRRemoveCompressor(CMPRcompressorList &compressors, CMPRCompressor *compressor)
{
    CMPRCompressor **end = end_of(compressors);
    CMPRCompressor **slot = std::find(compressors, end, compressor);
    DBGassert(slot != end);
    std::move(slot + 1, end, slot);
    end[-1] = nullptr;
}

CMPRCompressor *CMPRChooseCompressor(const CMPRcompressorList &compressors, int lossyAllowed,
                                     DLcolorFormat format, const DLsurfaceData *surfaceData,
                                     int *numSurfaceData, int flag)
{
    CMPRCompressor *best = nullptr;
    std::uint32_t best_score = 0;
    int best_count = 0;
    for (int i = 0; i < CMPR_LIST_DIM && compressors[i]; ++i) {
        DBGassert(surfaceData != nullptr && *numSurfaceData > 0);
        int count = *numSurfaceData;
        std::uint32_t score = compressors[i]->evaluate(compressors[i], lossyAllowed, format,
                                                       surfaceData, &count, flag);
        if (score > best_score) {
            best = compressors[i];
            best_score = score;
            best_count = count;
        }
    }
    *numSurfaceData = best_count;
    return best;
}

std::int32_t CMPRCompressSurfaceData(CMPRCompressor *compressor, DLcolorFormat format,
                                     DLsurfaceData *surfaceData, int numSurfaceData,
                                     DLallocator *const *allocatorList, int mayReplace)
{
    DBGassert(surfaceData != nullptr);
    DBGassert(numSurfaceData > 0);
    bool traced = (DBGmask(DBGCOMPRESSION) & trace_planes) != 0;
    if (traced) {
        BIOSprintf("Compressing %u surfaces of %s using %s:\n", numSurfaceData,
                   DLcolorFormatName(format), compressor->name);
        print_planes(surfaceData, numSurfaceData, &DLsurfaceData::uncompressedSize);
    }
    std::int32_t result = compressor->compress(compressor, format, surfaceData, numSurfaceData,
                                               allocatorList, mayReplace);
    if (traced) {
        BIOSprintf("Result %u:\n", result);
        print_planes(surfaceData, numSurfaceData, &DLsurfaceData::currentSize);
    }
    return result;
}

std::int32_t CMPRDecompressSurfaceData(CMPRCompressor *compressor, DLcolorFormat format,
                                       const DLsurfaceData *surfaceData, void *decompressBuffer,
                                       std::uint32_t decompressOffset, std::uint32_t decompressSize)
{
    DBGassert(compressor != nullptr);
    DBGassert(surfaceData != nullptr);
    DBGprint(DBGCOMPRESSION, trace_planes, "Decompressing %p using %s at %p size %u offset %u\n",
             surfaceData->data, compressor->name, decompressBuffer, decompressSize,
             decompressOffset);
    std::int32_t result = compressor->decompress(compressor, format, surfaceData, decompressBuffer,
                                                 decompressOffset, decompressSize);
    DBGprint(DBGCOMPRESSION, trace_planes, "\tresult %u\n", result);
    return result;
}

void CMPRCompressorDestroy(RefCountObject *compressor, const char *file, int line)
{
    bitfieldFree(compressor, file, line);
}

void CMPRprintRatio(const DLsurfaceData &plane, std::size_t compressedSize)
{
    double ratio = compressedSize > 0 ? double(plane.currentSize) / compressedSize : 0;
    if (ratio >= 20)
        BIOSprintf(" comp. ratio %d:1\n", static_cast<int>(ratio));
    else
        BIOSprintf(" comp. ratio %.1f:1\n", ratio);
}
