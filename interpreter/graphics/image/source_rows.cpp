/*
 * Lays out the ring's rows, preferably in one block and otherwise each on its own, and frees only
 * the second kind by hand.
 */
#include "interpreter/graphics/image/source_rows.h"

IMGsourceRows::~IMGsourceRows()
{
    if (!slots || block)
        return;
    for (int i = 0; i < count; ++i)
        PDI1rastFree(slots[i]);
}

bool IMGsourceRows::allocate(int rows, int bytes)
{
    count = rows;
    rowBytes = bytes;
    slots = PDInewArray<std::uint8_t *>(2 * count, PDI_MEM_RASTER);
    if (!slots)
        return false;

    // An odd number of cache lines keeps a walk down a column from evicting its own rows.
    constexpr std::size_t cache_line = 64;
    // For 100 bytes and a slack of 8, 171 / 64 is 2, which | 1 makes 3 lines, so rows lie 192
    // bytes apart.
    std::size_t stride = ((rowBytes + slack + cache_line - 1) / cache_line | 1) * cache_line;
    block = PDInewArray<std::uint8_t>(stride * count, PDI_MEM_RASTER);
    for (int i = 0; i < count; ++i) {
        slots[i] = slots[count + i] =
            block ? &block[i * stride]
                  : PDInewArray<std::uint8_t>(rowBytes + slack, PDI_MEM_RASTER).release();
        if (!slots[i])
            return false;
    }
    return true;
}
