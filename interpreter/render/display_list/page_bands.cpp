// Rendering a page's bands: for the engine, or in advance, to replace a list by a stored bitmap.
//
// A band changes only when everything that its new form needs is at hand. After a failure it is as
// it was.
#include <algorithm>
#include <cstring>

#include "interpreter/render/bands/renderer.h"
#include "interpreter/render/display_list/page_context.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/render/surface/plane_storage.h"

namespace {

constexpr std::uint32_t no_checksum = 0xffffffff;

// Lays the band's stored bitmap into a surface of its size. Without one, the band starts white.
DLresult DLPageInsertBandBitmapIntoSurface(const DLpageBand &band, const DLsurface &surface)
{
    for (const DLsurfaceData &plane : surface.planes()) {
        if (!plane.data)
            return DL_FATAL;
        const DLsurfaceData *stored = DLSurfaceFindPlane(&band.surface, plane.plane);
        if (!stored || !stored->data)
            std::memset(plane.data, 0, plane.uncompressedSize);
        else if (DLresult result =
                     DLExpandPlane(surface.colorFormat, *stored, plane.data, __func__))
            return result;
    }
    return DL_SUCCESS;
}

// The band's size and planes, without data.
DLscratchSurface scratch_for(const DLpageBand &band)
{
    const DLsurface &model = band.surface;
    return DLscratchSurface(DLBandSurface(model.colorFormat, model.width, model.top, model.height));
}

// Whether the surface has memory for the band's planes, whichever rows it spans.
bool has_rows_like(const DLsurface &surface, const DLsurface &band)
{
    auto is_like = [](const DLsurfaceData &a, const DLsurfaceData &b) {
        return a.plane == b.plane && a.widthBytes == b.widthBytes && a.data;
    };
    return surface.left == band.left && surface.colorFormat == band.colorFormat &&
           std::ranges::equal(surface.planes(), band.planes(), is_like);
}

std::uint8_t *row_of(const DLsurface &surface, int plane, int y)
{
    const DLsurfaceData &data = surface.surfaceData[plane];
    return static_cast<std::uint8_t *>(data.data) + (y - surface.top) * data.widthBytes;
}

}  // namespace

// `surface` has the band's size.
DLresult DLpageContext::renderBand(DLpageBand &band, const DLsurface &surface, std::uint32_t *sum)
{
    DBGassert(band.lockFile);
    if (DLresult result = DLPageInsertBandBitmapIntoSurface(band, surface))
        return result;
    constexpr bool use_buffer_manager = true;
    RefPtr<DLcontext> renderer = DLRenderCreateContext(space, surface, use_buffer_manager);
    if (!renderer)
        return DL_ALLOCFAIL;
    DLresult result = band.context->DLReplay(*renderer);
    if (sum && result == DL_SUCCESS)
        *sum += renderer->Checksum(nullptr);
    return result;
}

// The planes' memory comes from the allocator, or from the memory space when that has none left.
DLresult DLpageContext::renderToScratch(DLpageBand &band, DLallocator *allocator,
                                        DLscratchSurface &scratch, std::uint32_t *sum)
{
    for (DLsurfaceData &plane : scratch.planes())
        if (!DLAllocatePlane(allocator, &plane) &&
            (allocator == &DLflatAllocator || !DLAllocatePlane(&DLflatAllocator, &plane)))
            return DL_ALLOCFAIL;
    return renderBand(band, scratch, sum);
}

// Renders the rows that the band and the surface have in common.
DLresult DLpageContext::renderRows(DLpageBand &band, const DLsurface &surface)
{
    DLbandLock lock(band);
    if (surface.top == band.surface.top && surface.height == band.surface.height)
        return renderBand(band, surface);

    DLscratchSurface scratch = scratch_for(band);
    if (DLresult result = renderToScratch(band, &DLBMBandAllocator, scratch))
        return result;
    int top = std::max(surface.top, scratch.top);
    int rows = std::min(surface.top + surface.height, scratch.top + scratch.height) - top;
    for (int i = 0; i < scratch.numSurfaceData; ++i)
        std::memcpy(row_of(surface, i, top), row_of(scratch, i, top),
                    rows * scratch.surfaceData[i].widthBytes);
    return DL_SUCCESS;
}

DLresult DLpageContext::DLRender(DLsurface *surface)
{
    DBGassert(surface != NULL);
    std::span<DLpageBand> range =
        bandsOf(pageBox & DLbox::ofSize(0, surface->top, width, surface->height));
    if (range.empty() || surface->planes().empty())
        return DL_INVALIDPLANE;
    DLresult solid = solidTest(surface->surfaceData[0].plane, range);
    auto agrees = [&](const DLsurfaceData &plane) {
        return solidTest(plane.plane, range) == solid;
    };
    if (solid != DL_SUCCESS && std::ranges::all_of(surface->planes(), agrees))
        return solid;

    if (!has_rows_like(*surface, range.front().surface))
        return DL_INVALIDPLANE;
    for (DLpageBand &band : range)
        if (DLresult result = renderRows(band, *surface))
            return result;
    return DL_SUCCESS;
}

std::uint32_t DLpageContext::Checksum(const DLsurface *)
{
    if (Stop() != DL_SUCCESS)
        return no_checksum;
    std::uint32_t sum = 0;
    for (DLpageBand &band : pageBands) {
        DLbandLock lock(band);
        DLscratchSurface scratch = scratch_for(band);
        if (renderToScratch(band, &DLBMBandAllocator, scratch, &sum) != DL_SUCCESS)
            return no_checksum;
    }
    return sum;
}

// Makes the scratch the band's stored bitmap, and starts an empty list on top of it.
DLresult DLpageContext::adoptScratch(DLpageBand &band, DLscratchSurface &scratch)
{
    RefPtr<DLbuildContext> successor = newBandContext(band);
    if (!successor)
        return DL_ALLOCFAIL;
    startList(band, std::move(successor));
    std::swap<DLsurface>(band.surface, scratch);
    return DL_SUCCESS;
}

// Replaces a list that is over its budget by a bitmap. When that fails, the list keeps growing.
DLresult DLpageContext::handleOverflow(DLpageBand &band)
{
    DLscratchSurface scratch = scratch_for(band);
    DLresult result = renderToScratch(band, &DLflatAllocator, scratch);
    if (result == DL_SUCCESS)
        result = adoptScratch(band, scratch);
    if (result != DL_ALLOCFAIL && result != DL_DECOMPRESSFAIL && result != DL_STOP)
        return result;
    band.context->postponeOverflow();
    return DL_SUCCESS;
}

// DL_COMPRESSFAIL when the result would be no smaller than the bytes that the band holds now.
DLresult DLpageContext::DLPageRenderAndCompressBand(DLpageBand &band, std::uint32_t heldBytes,
                                                    bool lossy)
{
    DLscratchSurface scratch = scratch_for(band);
    if (DLresult result = renderToScratch(band, &DLBMBandAllocator, scratch))
        return result;

    std::uint32_t total = 0;
    for (DLsurfaceData &plane : scratch.planes()) {
        if (!DLCompressPlane(colorFormat, &plane, lossy))
            DLwarn("DLPageRenderAndCompressBand: failure in CMPRCompressSurfaceData()\n");
        total += plane.currentSize;
    }
    if (total >= heldBytes)
        return DL_COMPRESSFAIL;
    for (DLsurfaceData &plane : scratch.planes())
        if (!DLMakePlanePermanent(&plane)) {
            DLtrace(DLTRACE_RECLAIM, "Failed to allocate permanent buffer for band %d @ %s:%d\n",
                    band.surface.top / bandHeight, __FILE__, __LINE__);
            return DL_ALLOCFAIL;
        }
    return adoptScratch(band, scratch);
}

DLresult DLpageContext::DLPageCompressBand(DLpageBand &band)
{
    DBGassert(band.lockFile);
    DLresult result = DL_COMPRESSFAIL;
    for (DLsurfaceData &plane : band.surface.planes()) {
        if (!plane.data || plane.compressor)
            continue;
        if (!DLCompressPlane(colorFormat, &plane)) {
            DLwarn("DLPageCompressBand: failure in CMPRCompressSurfaceData()\n");
            break;
        }
        DLtrace(DLTRACE_RECLAIM, "Additional Compression of Band %d succeeded.\n",
                band.surface.top / bandHeight);
        result = DL_SUCCESS;
    }
    return result;
}
