/*
 * Queues DMA transfers in a circle of descriptors that the processor and the block both read and
 * write. Loading fills the descriptor behind the tail, starting hands the head's address to the
 * hardware, and the interrupt handler retires finished ones from the head on. Loading alone moves
 * no data: the driver has to start the channel, and again after each stop. Since both sides work
 * on the same memory, changes are flushed from the cache, and the handler invalidates a descriptor
 * before it looks for the block's mark.
 */
#include "common/scan/enhancement/pie_ring.h"

#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/udma/udma.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

// In a descriptor's config_flags. All descriptors have the first two, so the block stops and
// interrupts after each transfer. Only one that the block has finished lacks the third.
constexpr std::uint32_t config_stop = 1u << 0;
constexpr std::uint32_t PIE_DMA_DESCRIPTOR_CONFIG_INT = 1u << 1;
constexpr std::uint32_t PIE_DMA_DESCRIPTOR_CONFIG_OWNER_BLOCK = DESC_CTRL_OWNERSHIP;
// A free descriptor has the owner bit too, so the bit alone doesn't tell free from loaded: the
// address does.
constexpr std::uint32_t config_free =
    PIE_DMA_DESCRIPTOR_CONFIG_OWNER_BLOCK | PIE_DMA_DESCRIPTOR_CONFIG_INT | config_stop;

constexpr std::uint32_t ring_bytes = MAX_PIE_DMA_DESCRIPTORS * sizeof(pie_dma_descriptor);

// The order matters: cleaning writes the processor's values to memory, and invalidating first
// could lose them.
void flush(const pie_dma_descriptor *desc)
{
    cpu_dcache_clean_range(desc, sizeof *desc);
    cpu_dcache_invalidate_range(desc, sizeof *desc);
}

void invalidate(const pie_dma_descriptor *desc)
{
    cpu_dcache_invalidate_range(desc, sizeof *desc);
}

pie_dma_descriptor *next_of(const pie_dma_descriptor *desc)
{
    return bus_pointer<pie_dma_descriptor>(desc->next_descriptor_addr);
}

}  // namespace

int pie_ddma_channel_open(std::uint8_t channel, pie_ddma_channel *pch)
{
    // The caller's structure must be zeroed before its first opening. Closing clears the pointer
    // again, so a channel can be reopened.
    DBG_ASSERT(pch->desc_list == NULL);
    *pch = {.channel = channel};
    auto *list = static_cast<pie_dma_descriptor *>(mem_malloc_for_dma(nullptr, ring_bytes));
    if (!list) {
        scanlog_print1("%s failed to alloc descriptor list\n", __func__);
        return -1;
    }
    for (int i = 0; i < MAX_PIE_DMA_DESCRIPTORS; ++i) {
        // The last descriptor links back to the first. The fields not named here become 0, and
        // with address 0 each starts as free.
        list[i] = {.config_flags = config_free,
                   .next_descriptor_addr = bus_address(&list[(i + 1) % MAX_PIE_DMA_DESCRIPTORS])};
        flush(&list[i]);
    }
    pch->desc_list = pch->head_desc = pch->tail_desc = list;
    pch->num_descriptors = MAX_PIE_DMA_DESCRIPTORS;
    pch->is_open = true;
    return 0;
}

void pie_ddma_channel_close(pie_ddma_channel *pch)
{
    if (!pch->is_open)
        return;
    DBG_ASSERT(pch->num_descriptors == MAX_PIE_DMA_DESCRIPTORS);
    std::memset(pch->desc_list, 0xAA, ring_bytes);  // so that a late use shows
    mem_free(pch->desc_list);
    pch->desc_list = nullptr;
    pch->is_open = false;
}

void pie_ddma_load(pie_ddma_channel *pch, pie_dma_rows first, pie_dma_rows second,
                   std::uint32_t bytes_per_row)
{
    DBG_ASSERT(pch->is_open);
    DBG_ASSERT_TEXT("(dar1 & ~ICE_DMA_BYTE_ALIGN_MASK) == 0", ICE_DMA_IS_ALIGNED(first.address));
    DBG_ASSERT_TEXT("(dar2 & ~ICE_DMA_BYTE_ALIGN_MASK) == 0", ICE_DMA_IS_ALIGNED(second.address));
    DBG_ASSERT_TEXT("(bytes_per_row & ~ICE_DMA_BYTE_ALIGN_MASK) == 0",
                    ICE_DMA_IS_ALIGNED(bytes_per_row));
    // The interrupt handler changes the count, the head and the descriptors' addresses, so it must
    // stay out until the new tail is counted.
    pie_interrupt_guard guard;
    DBG_ASSERT(pch->num_descriptors > 0);
    DBG_ASSERT(pch->num_running < pch->num_descriptors);

    // A tail without an address was retired, or never loaded: then the ring is empty.
    pie_dma_descriptor *old_tail = pch->tail_desc;
    // The two choices differ for the first load after opening: head and tail are both descriptor
    // 0, which is still free. Taking the tail's successor would load descriptor 1, and the head
    // would never become loaded.
    pie_dma_descriptor *next = old_tail->src_addr != 0 ? next_of(old_tail) : pch->head_desc;
    DBG_ASSERT(next->src_addr == 0);
    auto end_of = [&](pie_dma_rows part) {
        // The end is inclusive: 4 rows of 64 bytes from 0x1000 end at 0x10ff. A missing part gets
        // 0, since the subtraction would wrap around.
        return part.address != 0 ? part.address + part.rows * bytes_per_row - 1 : 0;
    };
    next->src_addr = first.address;
    next->len = bytes_per_row * (first.rows + second.rows);
    next->dar1_start = first.address;
    next->dar1_end = end_of(first);
    next->dar2_start = second.address;
    next->dar2_end = end_of(second);
    next->config_flags |= PIE_DMA_DESCRIPTOR_CONFIG_OWNER_BLOCK | config_stop;
    flush(next);
    pch->tail_desc = next;
    ++pch->num_running;
}

void pie_ddma_start(const pie_ddma_channel *pch, std::uint32_t udma)
{
    DBG_ASSERT(pch->is_open);
    DBG_ASSERT(pch->num_running > 0);
    DBG_ASSERT_TEXT("DESCRIPTOR_OWNED_BY_BLOCK(pch->head_desc)", pie_ddma_is_loaded(pch));
    DBG_ASSERT_TEXT("!(usr & UDMA_USR_BUSY_MASK)", !udma_is_busy(udma));
    bus_write32(udma + UDMA_UDR, bus_address(pch->head_desc));
}

void pie_ddma_isr(pie_ddma_channel *pch, void (*completion)(std::uint8_t channel))
{
    invalidate(pch->head_desc);
    while (!(pch->head_desc->config_flags & PIE_DMA_DESCRIPTOR_CONFIG_OWNER_BLOCK)) {
        pie_dma_descriptor *curr = pch->head_desc;
        DBG_ASSERT(curr->config_flags & PIE_DMA_DESCRIPTOR_CONFIG_INT);
        // Address 0 marks the descriptor as free, which pie_ddma_load() checks before it fills
        // one.
        curr->src_addr = curr->len = 0;
        --pch->num_running;
        DBG_ASSERT(pch->num_running >= 0);
        // Without the owner bit, the loop would take this free descriptor for a finished one when
        // the head comes round to it. This also ends the loop on an empty ring.
        curr->config_flags |= PIE_DMA_DESCRIPTOR_CONFIG_OWNER_BLOCK;
        flush(curr);
        pch->head_desc = next_of(curr);
        invalidate(pch->head_desc);
        // The ring is consistent again by now, with the head moved on, so the callback sees the
        // next transfer as the oldest. It may be null.
        if (completion)
            completion(pch->channel);
    }
}

bool pie_ddma_is_loaded(const pie_ddma_channel *pch)
{
    return pch->head_desc && pch->head_desc->src_addr != 0 &&
           (pch->head_desc->config_flags & PIE_DMA_DESCRIPTOR_CONFIG_OWNER_BLOCK);
}

void pie_dma_desc_chain_dump(const pie_ddma_channel *pch)
{
    const pie_dma_descriptor *head = pch->head_desc;
    dbg_printf("%s head=%p tail=%p\n", __func__, head, pch->tail_desc);
    DBG_ASSERT(head);
    DBG_ASSERT(pch->desc_list);
    const pie_dma_descriptor *curr = head;
    int sanity_count = 0;
    do {
        invalidate(curr);
        dbg_printf("desc=%p flags=%#x src=%p len=%d next=%#x dar1=%#x:%#x dar2=%#x:%#x\n", curr,
                   curr->config_flags, bus_pointer<void>(curr->src_addr), curr->len,
                   curr->next_descriptor_addr, curr->dar1_start, curr->dar1_end, curr->dar2_start,
                   curr->dar2_end);
        DBG_ASSERT(curr->next_descriptor_addr != 0);
        curr = next_of(curr);
        ++sanity_count;
        // A damaged link might never lead back to the head; the count halts the walk after one
        // round.
        DBG_ASSERT(sanity_count <= pch->num_descriptors);
    } while (curr != head);
}
