/*
 * Replaces the table of functions through which libjpeg asks for memory. After install(), the
 * library's requests for memory all end in XLjpegAlloc(), which links every block into one list.
 * Nothing is freed singly: uninstall() walks that list, then gives the decoder its former manager
 * back.
 */
#include "interpreter/languages/pclxl/jpeg_memory.h"

#include <cstring>
#include <memory>
#include <utility>

#include "interpreter/graphics/device/memory.h"

// After <jpeglib.h>, on which it depends.
#include <jerror.h>

namespace {

// The library's vector code reads and writes whole units of this size.
constexpr std::size_t alignment = 64;

constexpr std::size_t largest_block = 1 << 30;

constexpr std::size_t aligned(std::size_t size)
{
    return (size + alignment - 1) / alignment * alignment;
}

}  // namespace

void *XLjpegMemory::XLjpegAlloc(j_common_ptr jpeg, int, std::size_t size)
{
    // The spare unit leaves space to move the start up to a multiple of 64. For 100 bytes,
    // aligned() gives 128 and room is 192, with the link to the next block in front of that.
    std::size_t room = aligned(size) + alignment;
    auto *block =
        static_cast<void **>(size < largest_block ? PDI1rastAlloc(sizeof(void *) + room) : nullptr);
    if (!block)
        ERREXIT(jpeg, JERR_OUT_OF_MEMORY);
    // The cast holds because install() points jpeg->mem at the base of an XLjpegMemory.
    void *&blocks = static_cast<XLjpegMemory *>(jpeg->mem)->blocks;
    *block = blocks;
    blocks = block;
    void *memory = block + 1;
    // Zeroing each block is why the request for a virtual array can ignore its flag for cleared
    // memory.
    return std::memset(std::align(alignment, aligned(size), memory, room), 0, size);
}

template <class Element>
Element **XLjpegMemory::allocate_rows(j_common_ptr jpeg, int pool, JDIMENSION width,
                                      JDIMENSION rows)
{
    std::size_t row_bytes = aligned(width * sizeof(Element));
    auto *memory = static_cast<char *>(XLjpegAlloc(jpeg, pool, row_bytes * rows));
    auto *table = static_cast<Element **>(XLjpegAlloc(jpeg, pool, sizeof(Element *) * rows));
    for (JDIMENSION y = 0; y < rows; ++y)
        table[y] = reinterpret_cast<Element *>(memory + y * row_bytes);
    return table;
}

// A "virtual" array, which holds the coefficients of an image of several scans, is a plain one
// here. Virtual arrays of samples serve colour quantisation, which is never asked for.
void XLjpegMemory::install(jpeg_decompress_struct &jpeg)
{
    static_cast<jpeg_memory_mgr &>(*this) = {
        .alloc_small = XLjpegAlloc,
        .alloc_large = XLjpegAlloc,
        .alloc_sarray = allocate_rows<JSAMPLE>,
        .alloc_barray = allocate_rows<JBLOCK>,
        .request_virt_barray =
            [](j_common_ptr jpeg, int pool, boolean, JDIMENSION width, JDIMENSION rows,
               JDIMENSION) {
                // The handle is really the table of rows, so access_virt_barray only casts it back
                // and adds the first row.
                return jvirt_barray_ptr(allocate_rows<JBLOCK>(jpeg, pool, width, rows));
            },
        .realize_virt_arrays = [](j_common_ptr) {},
        .access_virt_barray = [](j_common_ptr, jvirt_barray_ptr array, JDIMENSION first, JDIMENSION,
                                 boolean) { return JBLOCKARRAY(array) + first; },
        .free_pool = [](j_common_ptr, int) {},
        .max_alloc_chunk = largest_block};
    replaced = std::exchange(jpeg.mem, static_cast<jpeg_memory_mgr *>(this));
}

void XLjpegMemory::uninstall(jpeg_decompress_struct &jpeg)
{
    while (blocks) {
        // The link lies inside the block, so it must be read before the block is freed.
        void *next = *static_cast<void **>(blocks);
        PDI1rastFree(blocks);
        blocks = next;
    }
    // Clearing replaced makes a second call do nothing.
    if (replaced)
        jpeg.mem = std::exchange(replaced, nullptr);
}
