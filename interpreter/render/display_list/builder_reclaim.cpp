// How a band's list gives up memory: it compresses its patches, and moves its blocks and patches to
// lower addresses so that free memory grows together.
#include <algorithm>

#include "interpreter/render/display_list/builder.h"
#include "interpreter/render/surface/plane_storage.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr int moves_worth_a_retry = 11;

// A shared patch is copied for each of its holders when all copies together stay below this.
constexpr std::size_t max_copied_bytes = 1024;

bool shares_data(const DLsurface &surface, const DLsurfaceData &plane)
{
    return std::ranges::count(surface.planes(), plane.data, &DLsurfaceData::data) > 1;
}

// Returns the bytes gained. A plane stays as it is unless the buffers that the page has reserved
// for printing can take it again: one of the band's size, and one of a 1-bit band for masks.
std::uint32_t DLCompressSurfaces(DLsurface &surface, std::uint32_t bandBytes, int bandDepth)
{
    std::uint32_t gained = 0;
    for (DLsurfaceData &plane : surface.planes()) {
        std::uint32_t size = plane.currentSize;
        std::uint32_t limit = plane.plane == planeMask ? bandBytes / bandDepth : bandBytes;
        if (size <= limit && !shares_data(surface, plane) &&
            DLCompressPlane(surface.colorFormat, &plane))
            gained += size - plane.currentSize;
    }
    return gained;
}

// A block of `size` bytes that lies below `memory`, or null.
void *allocate_below(const void *memory, std::size_t size)
{
    void *block = bitfieldMalloc(size);
    if (block < memory)
        return block;
    DLAllocatorFree(block);
    return nullptr;
}

bool is_worth_copying(const DLpatchSource &source)
{
    std::size_t bytes = sizeof source;
    for (const DLsurfaceData &plane : source.surface.planes()) {
        if (!plane.data || !plane.allocator || !plane.allocator->compact)
            return false;
        bytes += plane.currentSize;
    }
    return bytes < max_copied_bytes / source.refCount;
}

// The same patch in a record at a lower address, or null. The planes of a patch with one holder
// move into the new record; those of a shared patch are copied.
RefPtr<DLpatchSource> lower_copy_of(DLpatchSource &source)
{
    bool is_shared = source.refCount > 1;
    if (is_shared && !is_worth_copying(source))
        return nullptr;
    auto copy = DLConstruct<DLpatchSource>(allocate_below(&source, sizeof source));
    if (!copy)
        return nullptr;
    copy->flags = source.flags;
    copy->surface = source.surface;
    if (!is_shared) {
        source.surface.numSurfaceData = 0;
        return copy;
    }
    copy->surface.numSurfaceData = 0;
    for (DLsurfaceData plane : source.surface.planes()) {
        plane.data =
            DLAllocatorDuplicate(plane.allocator, plane.data, plane.allocator, plane.currentSize);
        if (!plane.data)
            return nullptr;
        DLSurfaceAddPlane(&copy->surface, plane);
    }
    return copy;
}

}  // namespace

DLresult DLbuildContext::Reclaim(std::uint32_t actions)
{
    DLresult result = DL_COMPRESSFAIL;
    if (actions & DLRECLAIM_COMPRESS_PATCH) {
        result = compressPatches();
        if (result != DL_SUCCESS)
            return result;
    }
    if (actions & DLRECLAIM_MEM_CRUNCH && patches.count > 0)
        result = defragment();
    return result;
}

// The patches are counted anew, since other bands may have compressed those that they share.
DLresult DLbuildContext::compressPatches()
{
    std::uint32_t gained = 0;
    patches = {};
    forEachEntry([&](DLentry &entry) {
        if (entry.opcode == DLOP_DRAW_PATCH) {
            auto &source = *entry.object<DLpatchSource>();
            gained += DLCompressSurfaces(source.surface, maxBandSize, COLORFORMAT_BPP(colorFormat));
            countPatch(source);
        }
        return true;
    });
    savedBytes += gained;
    return gained > 0 ? DL_SUCCESS : DL_COMPRESSFAIL;
}

// Worth while only where compressed patches have left holes between the blocks.
DLresult DLbuildContext::defragment()
{
    if (savedBytes == 0)
        return DL_COMPRESSFAIL;
    int moves = 0;
    for (DLblock **link = &firstBlock; *link; link = &(*link)->next) {
        DLblock *block = *link;
        if (void *lower = allocate_below(block, sizeof *block)) {
            *link = new (lower) DLblock(*block);
            DLAllocatorFree(block);
            ++moves;
        }
        currentBlock = *link;
    }
    lastEntry = previousEntry = colorToReplace = nullptr;
    forEachEntry([&](DLentry &entry) {
        if (entry.opcode != DLOP_DRAW_PATCH)
            return true;
        auto *source = entry.object<DLpatchSource>();
        if (RefPtr<DLpatchSource> copy = lower_copy_of(*source)) {
            entry.put<DLreference>(copy.take());
            RefCountRemove(source);
            ++moves;
        }
        return true;
    });
    return moves >= moves_worth_a_retry ? DL_SUCCESS : DL_COMPRESSFAIL;
}
