#include "interpreter/render/surface/plane_storage.h"

#include "interpreter/host/host.h"
#include "interpreter/output/compression/compressor.h"

namespace {

constexpr int unread_flag = 1;  // an argument that none of the present compressors reads
constexpr int may_replace = 1;

constexpr DLallocator *permanent_allocators[] = {&DLflatAllocator, &DLchainedAllocator, nullptr};

struct standard_compressors {
    standard_compressors() { CMPRGetStandardCompressors(list); }
    ~standard_compressors()
    {
        for (CMPRCompressor *compressor : list)
            if (compressor)
                RefCountRemove(compressor);
    }

    CMPRcompressorList list{};
};

}  // namespace

bool DLCompressPlane(DLcolorFormat format, DLsurfaceData *plane, bool lossyAllowed)
{
    if (!plane->data || !plane->allocator || plane->compressor || plane->currentSize == 0)
        return false;
    host().interruptPoint();
    standard_compressors compressors;
    int count = 1;
    CMPRCompressor *best =
        CMPRChooseCompressor(compressors.list, lossyAllowed, format, plane, &count, unread_flag);
    return best && CMPRCompressSurfaceData(best, format, plane, count, permanent_allocators,
                                           may_replace) > 0;
}

bool DLMakePlanePermanent(DLsurfaceData *plane)
{
    for (DLallocator *const *allocator = permanent_allocators; *allocator; ++allocator)
        if (plane->allocator == *allocator)
            return true;
    for (DLallocator *const *allocator = permanent_allocators; *allocator; ++allocator) {
        void *copy =
            DLAllocatorDuplicate(plane->allocator, plane->data, *allocator, plane->currentSize);
        if (!copy)
            continue;
        plane->allocator->free(plane->allocator, plane->data, __FILE__, __LINE__);
        plane->data = copy;
        plane->allocator = *allocator;
        return true;
    }
    return false;
}

DLresult DLExpandPlane(DLcolorFormat format, const DLsurfaceData &plane, void *buffer,
                       const char *caller)
{
    if (!plane.compressor) {
        DBGassert(plane.currentSize == plane.uncompressedSize);
        DLAllocatorCopy(plane.allocator, plane.data, nullptr, buffer, plane.currentSize);
        return DL_SUCCESS;
    }
    std::int32_t size = CMPRDecompressSurfaceData(plane.compressor, format, &plane, buffer, 0,
                                                  plane.uncompressedSize);
    if (size == plane.uncompressedSize)
        return DL_SUCCESS;
    if (size == 0)
        DBGwarn(DBGDISPLAYLIST, "%s: failure in CMPRDecompressSurfaceData()\n", caller);
    else
        DBGwarn(DBGDISPLAYLIST, "%s: CMPRDecompressSurfaceData() returned %d, expected %d\n",
                caller, size, plane.uncompressedSize);
    return DL_DECOMPRESSFAIL;
}

DLscratchBuffer::~DLscratchBuffer()
{
    if (is_managed)
        BuffMgrReleaseBuffer(buffer);
    else
        DLAllocatorFree(buffer);
}

void *DLscratchBuffer::take(BMclass bufferClass, std::size_t size)
{
    DBGassert(!buffer);
    buffer = BuffMgrGetBuffer(bufferClass, static_cast<std::uint32_t>(size));
    is_managed = buffer != nullptr;
    if (!buffer)
        buffer = DLAllocatorAlloc(&PMGlobalSpace, size, DLALLOC_LIST | MIH_INHIBIT_RECLAIM);
    return buffer;
}
