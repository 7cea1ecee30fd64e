/*
 * Manages the life of image row buffers: aligned row memory, the descriptors that carry it, and
 * the lists that hold them between stages. A descriptor is made empty or with data, may be mapped
 * so that the hardware can use the data, travels by append and pop, and ends in icebuf_free.
 * Mapping is a state kept in dma_handle, where 0 means unmapped, and map and unmap must alternate.
 * The cookie, tag and row counts are asserted at the handovers, so a damaged buffer halts close to
 * where it is first noticed.
 */
#include "common/scan/buffers/icebuf.h"

#include <cstddef>
#include <cstring>
#include <new>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "kits/board/bus.h"

namespace {

constexpr int freed_byte = 0xCC;

bool IS_PTR_VALID(const void *pointer)
{
    return pointer && board_is_memory(bus_address(pointer));
}

// Holds for any buffer taken from a list. An empty descriptor passes, as its row counts mean
// nothing yet.
void check_rows(const icebuf &icebuf)
{
    if (!icebuf.data)
        return;
    DBG_ASSERT_TEXT("icebuf->datalen >= icebuf->num_rows * icebuf->bytes_per_row",
                    icebuf.datalen >= icebuf.num_rows * icebuf.bytes_per_row);
    DBG_ASSERT_TEXT("icebuf->max_rows > 0", icebuf.max_rows > 0);
    DBG_ASSERT_TEXT("icebuf->num_rows <= icebuf->max_rows", icebuf.num_rows <= icebuf.max_rows);
}

// The hardware sees whole rows only.
void check_whole(const icebuf &icebuf)
{
    DBG_ASSERT_TEXT_VALUE("icebuf->max_rows * icebuf->bytes_per_row == icebuf->datalen",
                          icebuf.max_rows * icebuf.bytes_per_row == icebuf.datalen, icebuf.datalen);
}

// Passes null through, so that the allocators can wrap their call in it and still report a
// shortage.
std::uint8_t *invalidated(void *data, std::uint32_t size)
{
    if (data)
        ice_dma_invalidate(data, size);
    return static_cast<std::uint8_t *>(data);
}

}  // namespace

icebuf *icebuf::of(ATLISTENTRY *node)
{
    // Steps back from the embedded link to the start of its icebuf. Null stays null, which lets
    // icebuf_pop hand on the result for an empty list.
    return node ? reinterpret_cast<icebuf *>(reinterpret_cast<std::byte *>(node) -
                                             offsetof(icebuf, listnode))
                : nullptr;
}

// --- row data

std::uint8_t *ice_dma_alloc(std::uint32_t size)
{
    // Rounding up makes the invalidation cover whole cache lines: 100 bytes become 128.
    size = ice_dma_align_up(size);
    return invalidated(mem_malloc_for_dma(scanmem_limiter(), size), size);
}

std::uint8_t *ice_dma_alloc_system(std::uint32_t size)
{
    size = ice_dma_align_up(size);
    return invalidated(mem_malloc_for_dma(mem_system, size), size);
}

void ice_dma_invalidate(const void *data, std::uint32_t size)
{
    DBG_ASSERT_TEXT("ICE_DMA_IS_ALIGNED((uint32_t)data)", ICE_DMA_IS_ALIGNED(bus_address(data)));
    cpu_dcache_invalidate_range(data, size);
}

// --- descriptors

void icebuf_init(icebuf &buffer)
{
    // Reads the old contents before overwriting them, so the memory must already be zeroed or hold
    // a descriptor without data. Otherwise a live data pointer would be lost.
    DBG_ASSERT_TEXT("icebuf->data==NULL", !buffer.data && buffer.dma_handle == 0);
    buffer = {.cookie = ICE_DMA_COOKIE, .channel = ICEBUF_NO_CHANNEL};
}

icebuf *icebuf_new(icebuf_tag tag)
{
    // The braces zero the descriptor, which the assertion in icebuf_init relies on.
    auto buffer = new (scanmem_limiter()) icebuf{};
    if (!buffer) {
        scanlog_print1("out of memory for icebuf tag=%d\n", tag);
        return nullptr;
    }
    icebuf_init(*buffer);
    buffer->tag = tag;
    return buffer;
}

icebuf *icebuf_new_with_data(std::uint32_t max_rows, std::uint32_t bytes_per_row, icebuf_tag tag)
{
    icebuf *buffer = icebuf_new(tag);
    if (!buffer)
        return nullptr;
    // Keeps the exact size, not the rounded one of the allocation: 3 rows of 100 bytes give 300
    // here and 320 in memory. check_whole compares with the exact product.
    buffer->datalen = max_rows * bytes_per_row;
    buffer->data = ice_dma_alloc(buffer->datalen);
    if (!buffer->data) {
        scanlog_print1("out of memory for icebuf tag=%d data\n", tag);
        icebuf_free(buffer);
        return nullptr;
    }
    buffer->max_rows = max_rows;
    buffer->bytes_per_row = bytes_per_row;
    return buffer;
}

void icebuf_free(icebuf *&caller_buffer)
{
    // The caller's pointer is cleared first, and the rest works on the local copy.
    icebuf *buffer = std::exchange(caller_buffer, nullptr);
    icebuf_sanity(buffer);
    if (buffer->dma_handle != 0)
        icebuf_unmap(*buffer);
    scanmem_free(buffer->data);
    // Overwrites the cookie too, so a stale pointer fails icebuf_sanity as long as the memory
    // hasn't been used again.
    std::memset(static_cast<void *>(buffer), freed_byte, sizeof *buffer);
    scanmem_free(buffer);
}

void icebuf_free_data(icebuf &buffer)
{
    DBG_ASSERT_TEXT("icebuf->data!=NULL", buffer.data);
    // Must come before the data is freed, so that dma_handle never outlives the memory it points
    // to. It halts if the buffer isn't mapped.
    icebuf_unmap(buffer);
    scanmem_free(buffer.data);
}

void icebuf_map(icebuf &buffer)
{
    DBG_ASSERT_TEXT("icebuf->dma_handle==0", buffer.dma_handle == 0);
    check_whole(buffer);
    buffer.dma_handle = bus_address(buffer.data);
}

void icebuf_unmap(icebuf &buffer)
{
    DBG_ASSERT_TEXT("icebuf->dma_handle!=0", buffer.dma_handle != 0);
    check_whole(buffer);
    buffer.dma_handle = 0;
}

void icebuf_sanity(const icebuf *icebuf)
{
    // The pointer is checked before anything is read through it.
    DBG_ASSERT_TEXT("IS_PTR_VALID( icebuf )", IS_PTR_VALID(icebuf));
    DBG_ASSERT_TEXT_VALUE("icebuf->cookie==ICE_DMA_COOKIE", icebuf->cookie == ICE_DMA_COOKIE,
                          icebuf->cookie);
    DBG_ASSERT_TEXT("icebuf->tag!=0", icebuf->tag != 0);
    DBG_ASSERT_TEXT("ICE_DMA_IS_ALIGNED((uint32_t)icebuf->data)",
                    ICE_DMA_IS_ALIGNED(bus_address(icebuf->data)));
}

// --- lists

void icebuf_append(ATLISTENTRY &list, icebuf *buffer)
{
    // Links the node inside the buffer, so nothing is allocated, and a buffer can be in one list
    // at a time.
    ATInsertTailList(&list, &buffer->listnode);
}

icebuf *icebuf_pop(ATLISTENTRY &list)
{
    icebuf *buffer = icebuf::of(ATRemoveHeadList(&list));
    if (buffer) {
        icebuf_sanity(buffer);
        check_rows(*buffer);
    }
    return buffer;
}

void icebuf_free_list(ATLISTENTRY &list, int expected_cnt)
{
    int cnt = 0;
    for (icebuf *buffer = icebuf_pop(list); buffer; buffer = icebuf_pop(list)) {
        icebuf_free(buffer);
        ++cnt;
    }
    // Compared only after the list has been emptied, so a wrong count halts with the number that
    // was really found.
    DBG_ASSERT_TEXT_VALUE("cnt==expected_cnt", cnt == expected_cnt, cnt);
}

void icebuf_free_all(ATLISTENTRY &list)
{
    icebuf_free_list(list, ATListCount(&list));
}

std::uint32_t icebuf_list_rows(const ATLISTENTRY &list)
{
    std::uint32_t rows = 0;
    for (ATLISTENTRY *node = ATListHead(&list); node; node = ATListNext(&list, node))
        rows += icebuf::of(node)->num_rows;
    return rows;
}
