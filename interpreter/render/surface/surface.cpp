#include "interpreter/render/surface/surface.h"

#include <algorithm>
#include <cstring>
#include <iterator>

std::span<std::uint8_t> DLpieces::next()
{
    std::size_t size = left;
    if (left > 0 && DLIsDiscoAllocator(allocator))
        size = std::min(left, allocator->nextSegment(allocator, memory, &cursor));
    else
        cursor = memory;
    left = size > 0 ? left - size : 0;
    return {static_cast<std::uint8_t *>(cursor), size};
}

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
    return plane < std::size(names) && names[plane] ? names[plane] : "Unknown";
}
