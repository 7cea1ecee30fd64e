/*
 * Allocates glyphs and image patches from a space as reference-counted objects, and answers null
 * when that fails.
 */
#include "interpreter/render/display_list/sources.h"

#include <cstring>

RefPtr<DLchar> DLCharCreate(PMspace *space, int width, int height)
{
    if (width < 0 || height < 0 || width > UINT16_MAX || height > UINT16_MAX)
        return nullptr;
    int row_bytes = DLrowBytes(width, 1);
    std::size_t size = std::size_t{1} * row_bytes * height;
    auto glyph = DLConstruct<DLchar>(DLAllocatorAlloc(space, sizeof(DLchar) + size, DLALLOC_LIST));
    if (!glyph)
        return nullptr;
    // The rows lie right behind the record, for which the allocation above reserved `size` extra
    // bytes, so `bits` has no block of its own to free.
    glyph->bits = reinterpret_cast<std::uint32_t *>(glyph.get() + 1);
    glyph->width = static_cast<std::uint16_t>(width);
    glyph->height = static_cast<std::uint16_t>(height);
    glyph->widthBytes = static_cast<std::uint16_t>(row_bytes);
    std::memset(glyph->bits, 0, size);
    return glyph;
}

RefPtr<DLpatchSource> DLPatchCreate(PMspace *space)
{
    return DLConstruct<DLpatchSource>(DLAllocatorAlloc(space, sizeof(DLpatchSource), DLALLOC_LIST));
}
