/*
 * Describes the planes of a surface, releases them, and copies memory whether it is one block or a
 * chain of segments. A colour format leads through DLFormatPlanes() to plane codes, and
 * DLSurfaceInitPlanes() appends one descriptor for each code, with numSurfaceData saying how many
 * are valid. Setting up descriptors allocates no pixels; DLSurfaceFreeData() gives their memory
 * back. Copies walk both sides through DLpieces, which hides the layout.
 */
#include "interpreter/render/surface/surface.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

std::span<std::uint8_t> DLpieces::next()
{
    std::size_t size = left;
    // A segment may be longer than what is still wanted, so the piece is cut to `left`.
    if (left > 0 && DLIsDiscoAllocator(allocator))
        size = std::min(left, allocator->nextSegment(allocator, memory, &cursor));
    else
        cursor = memory;
    // An empty piece means that the chain has ended, and `left` drops to 0 for good. Otherwise the
    // next call would pass the null cursor on and start again at the first segment.
    left = size > 0 ? left - size : 0;
    return {static_cast<std::uint8_t *>(cursor), size};
}

// Segments of the two sides need not have equal lengths. Each round copies what fits in both
// current pieces: with source segments of 4 and 4 bytes and target segments of 6 and 2, the parts
// are 4, 2 and 2.
void DLAllocatorCopy(DLallocator *srcAllocator, void *srcPtr, DLallocator *dstAllocator,
                     void *dstPtr, std::size_t size)
{
    DBGassert(srcPtr != nullptr);
    DBGassert(dstPtr != nullptr);
    DBGassert(size != 0);
    DLpieces from(srcAllocator, srcPtr, size);
    DLpieces to(dstAllocator, dstPtr, size);
    std::span<std::uint8_t> source;
    std::span<std::uint8_t> target;
    while (size > 0) {
        if (source.empty())
            source = from.next();
        if (target.empty())
            target = to.next();
        std::size_t part = std::min(source.size(), target.size());
        // Both chains must hold at least `size` bytes. An empty part would bring the loop no
        // nearer to its end.
        DBGassert(part > 0);
        std::memcpy(target.data(), source.data(), part);
        source = source.subspan(part);
        target = target.subspan(part);
        size -= part;
    }
}

const char *DLplaneName(std::uint8_t plane)
{
    static constexpr const char *names[] = {"planeW",
                                            "planeK",
                                            "planeR",
                                            "planeG",
                                            "planeB",
                                            "planeC",
                                            "planeM",
                                            "planeY",
                                            "planeRGB",
                                            "planeBGR",
                                            "planeCMY",
                                            "planeRGBW",
                                            "planeCMYK",
                                            nullptr,
                                            nullptr,
                                            nullptr,
                                            nullptr,
                                            nullptr,
                                            nullptr,
                                            "planeMask",
                                            "planeMaskBA",
                                            "planeCIEA",
                                            "planeCIEABC",
                                            "planeCIEDEF",
                                            "planeCIEDEFG",
                                            "planeCW",
                                            "planeCRGB",
                                            "planeCIEXYZ",
                                            "planeAlpha",
                                            "planeOpacity",
                                            "planeShape",
                                            "planeRGBGrayBandExtract",
                                            "planeRGBGrayBandDetect",
                                            "planeUnknown"};
    // Codes 13 to 18 lie inside the table but have null entries, so the range check alone is not
    // enough.
    return plane < std::size(names) && names[plane] ? names[plane] : "Unknown";
}

// Skips the prefix of the table's name, so planeK gives "K". Code 11, planeRGBW, is among those
// shown by number: "Unknown (11)".
const char *DLplaneShortName(std::uint8_t plane)
{
    // The other planes are shown by their number.
    if (plane <= planeCMY || plane == planeCMYK || plane == planeUnknown)
        return DLplaneName(plane) + std::strlen("plane");
    // Sized for the longest text, as a code has at most three digits. All calls share this buffer.
    static char text[sizeof "Unknown (255)"];
    std::snprintf(text, sizeof text, "Unknown (%d)", plane);
    return text;
}

// The result points into a static table, so it stays valid and must not be freed.
std::span<const std::uint8_t> DLFormatPlanes(DLcolorFormat format)
{
    constexpr int interleaved = COLORLAYOUT_INTERLEAVED;
    static constexpr struct {
        int layout;
        std::uint8_t planes[4];
    } layouts[] = {
        {COLORSPACE_W, {planeW}},
        {COLORSPACE_RGB, {planeR, planeG, planeB}},
        {COLORSPACE_RGBW, {planeR, planeG, planeB, planeW}},
        {COLORSPACE_K, {planeK}},
        {COLORSPACE_CMY, {planeC, planeM, planeY}},
        {COLORSPACE_CMYK, {planeC, planeM, planeY, planeK}},
        {interleaved | COLORSPACE_RGB, {planeRGB}},
        {interleaved | COLORSPACE_RGBW, {planeRGBW}},
        {interleaved | COLORSPACE_CMY, {planeCMY}},
        {interleaved | COLORSPACE_CMYK, {planeCMYK}},
        // Five to eight additive components have codes without names.
        {interleaved | 5, {15}},
        {interleaved | 6, {16}},
        {interleaved | 7, {17}},
        {interleaved | 8, {18}},
    };
    // The table tells which codes a layout has, but the format itself tells how many planes. A
    // count above four matches no entry and gives the empty result.
    std::size_t count = COLORFORMAT_PLANES(format);
    for (const auto &each : layouts)
        if (each.layout == COLORFORMAT_LAYOUT(format) && count <= std::size(each.planes))
            return {each.planes, count};
    return {};
}

// Only fills in the descriptor. Both sizes are whole rows with their padding: 3 rows of 4 bytes
// give 12, however few pixels a row has. Width and height must fit in 16 bits.
DLsurfaceData DLSurfaceDataMake(std::uint8_t plane, int width, int height, int widthBytes,
                                void *data, DLallocator *allocator)
{
    return {
        .width = static_cast<std::int16_t>(width),
        .height = static_cast<std::int16_t>(height),
        .widthBytes = widthBytes,
        .uncompressedSize = height * widthBytes,
        .currentSize = height * widthBytes,
        .plane = plane,
        .data = data,
        .allocator = allocator,
        .compressor = nullptr,
    };
}

// The caller sets colorFormat first, since it decides which planes are made. All of them get the
// same size and allocator.
DLresult DLSurfaceInitPlanes(DLsurface *surface, int width, int height, int widthBytes,
                             void *const *data, DLallocator *allocator)
{
    std::span<const std::uint8_t> codes = DLFormatPlanes(surface->colorFormat);
    if (codes.empty())
        return DL_INVALIDPARAM;
    // Comes after the check, so a format without codes leaves the surface as it was. The old
    // planes are dropped without being freed; that is up to the caller.
    surface->numSurfaceData = 0;
    for (std::size_t i = 0; i < codes.size(); ++i)
        DLSurfaceAddPlane(surface, DLSurfaceDataMake(codes[i], width, height, widthBytes,
                                                     data ? data[i] : nullptr, allocator));
    return DL_SUCCESS;
}

void DLSurfaceAddPlane(DLsurface *surface, const DLsurfaceData &plane)
{
    DBGassert(surface->numSurfaceData < DL_MAX_PLANES);
    // Copies the descriptor, not the pixels, so both then point to the same memory.
    surface->surfaceData[surface->numSurfaceData++] = plane;
}

const DLsurfaceData *DLSurfaceFindPlane(const DLsurface *surface, std::uint8_t plane)
{
    if (surface)
        for (const DLsurfaceData &each : surface->planes())
            if (each.plane == plane)
                return &each;
    return nullptr;
}

void DLSurfaceFreeData(DLsurface *surface)
{
    for (DLsurfaceData &plane : surface->planes()) {
        // Kept aside because the loop below also clears this plane's own pointer.
        void *data = plane.data;
        if (data && plane.allocator)
            plane.allocator->free(plane.allocator, data, __FILE__, __LINE__);
        // Clears every plane that shares the block, so that it is not freed again when the outer
        // loop reaches them. Calling the function twice does no harm for the same reason.
        for (DLsurfaceData &other : surface->planes())
            if (other.data == data)
                other.data = nullptr;
    }
}
