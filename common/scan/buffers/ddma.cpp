#include "common/scan/buffers/ddma.h"

#include <cstring>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/text/str.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

constexpr int freed_byte = 0x42;

void *allocate(std::uint32_t count)
{
    return mem_calloc_limited(mem_system, count, sizeof(ddma_descriptor), sizeof(ddma_descriptor),
                              __FILE__, __LINE__);
}

void check_self(const ddma_descriptor *desc)
{
    DBG_ASSERT_TEXT("desc->dma_ptr_self==(dma_addr_t)desc",
                    desc->dma_ptr_self != 0 && desc->dma_ptr_self == bus_address(desc));
}

void set_flags(ddma_descriptor *desc, std::uint32_t flags)
{
    desc->config_flags |= flags;
    ddma_descriptor_flush(desc);
}

void clear_flags(ddma_descriptor *desc, std::uint32_t flags)
{
    desc->config_flags &= ~flags;
    ddma_descriptor_flush(desc);
}

}  // namespace

// --- descriptors

ddma_descriptor *ddma_descriptor::next() const
{
    return bus_pointer<ddma_descriptor>(fw_next_descriptor_addr);
}

void ddma_descriptor_flush(ddma_descriptor *desc)
{
    if (desc->dma_ptr_self != bus_address(desc))
        ddma_descriptor_dump(desc);  // and halt
    cpu_dcache_clean_range(desc, sizeof *desc);
    cpu_dcache_invalidate_range(desc, sizeof *desc);
}

void ddma_descriptor_invalidate(const ddma_descriptor *desc)
{
    cpu_dcache_invalidate_range(desc, sizeof *desc);
}

void ddma_descriptor_dump(const ddma_descriptor *desc)
{
    scanlog_print1("desc=%p flags=%#x src=%p len=%d next=%#x\n", desc, desc->config_flags,
                   bus_pointer<void>(desc->src_addr), desc->length, desc->dma_next_descriptor_addr);
    scanlog_print1("desc=%p self=%p fwnext=%p fwprev=%p fwsrc=%p\n", desc,
                   bus_pointer<void>(desc->dma_ptr_self), desc->next(),
                   bus_pointer<void>(desc->fw_prev_descriptor_addr),
                   bus_pointer<void>(desc->fw_src_addr));
    check_self(desc);
}

SCANERR ddma_descriptor_alloc_single(ddma_descriptor *&desc)
{
    desc = static_cast<ddma_descriptor *>(allocate(1));
    if (!desc)
        return SCANERR_OUT_OF_MEMORY;
    desc->dma_ptr_self = bus_address(desc);
    return SCANERR_NONE;
}

void ddma_descriptor_free_single(ddma_descriptor *&desc)
{
    mem_free(std::exchange(desc, nullptr));
}

// --- rings

SCANERR ddma_descriptor_list_alloc(ddma_descriptor_list &desc_list, const char *name,
                                   std::int32_t num_descriptors)
{
    DBG_ASSERT_TEXT("desc_list->list==NULL", !desc_list.list);
    auto list =
        static_cast<ddma_descriptor *>(allocate(static_cast<std::uint32_t>(num_descriptors)));
    if (!list) {
        scanlog_print1("%s out of memory allocing descriptor list %s\n", __func__, name);
        return SCANERR_OUT_OF_MEMORY;
    }
    desc_list = {.num_descriptors = num_descriptors, .list = list, .list_dma = bus_address(list)};
    ddma_descriptor_list_init(desc_list, name, ddma_free_flags);
    return SCANERR_NONE;
}

void ddma_descriptor_list_init(ddma_descriptor_list &desc_list, const char *name,
                               std::uint32_t flags)
{
    str_copy(desc_list.name, sizeof desc_list.name, name);
    std::int32_t n = desc_list.num_descriptors;
    auto address = [&](std::int32_t i) { return bus_address(desc_list.list + (i + n) % n); };
    for (std::int32_t i = 0; i < n; ++i) {
        ddma_descriptor &desc = desc_list.list[i];
        desc.config_flags = flags;
        desc.dma_ptr_self = address(i);
        desc.dma_next_descriptor_addr = desc.fw_next_descriptor_addr = address(i + 1);
        desc.fw_prev_descriptor_addr = address(i - 1);
        ddma_descriptor_flush(&desc);
    }
}

void ddma_descriptor_list_free(ddma_descriptor_list &desc_list)
{
    if (!desc_list.list)
        return;
    auto size = static_cast<std::uint32_t>(desc_list.num_descriptors) * sizeof(ddma_descriptor);
    std::memset(static_cast<void *>(desc_list.list), freed_byte, size);
    cpu_dcache_clean_range(desc_list.list, static_cast<std::uint32_t>(size));
    mem_free(std::exchange(desc_list.list, nullptr));
    desc_list.num_descriptors = 0;
}

namespace {

void dump_ring(const ddma_descriptor *head, std::int32_t num_descriptors)
{
    DBG_ASSERT(head);
    std::int32_t sanity_count = 0;
    const ddma_descriptor *curr = head;
    do {
        ddma_descriptor_invalidate(curr);
        ddma_descriptor_dump(curr);
        DBG_ASSERT_TEXT("curr->fw_next_descriptor_addr!=0", curr->fw_next_descriptor_addr != 0);
        DBG_ASSERT_TEXT(
            "curr->dma_next_descriptor_addr==(uint32_t)curr->fw_next_descriptor_addr->dma_ptr_self",
            curr->dma_next_descriptor_addr == curr->next()->dma_ptr_self);
        ++sanity_count;
        DBG_ASSERT_TEXT_VALUE("sanity_count<=num_descriptors", sanity_count <= num_descriptors,
                              sanity_count);
        curr = curr->next();
    } while (curr != head);
}

}  // namespace

void ddma_descriptor_list_dump(const ddma_descriptor_list &desc_list)
{
    scanlog_print1("%s name=\"%s\" head=%p count=%d\n", __func__, desc_list.name, desc_list.list,
                   desc_list.num_descriptors);
    dump_ring(desc_list.list, desc_list.num_descriptors);
}

void ddma_desc_chain_dump(const ddma_descriptor *head, std::int32_t num_descriptors)
{
    scanlog_print1("%s head=%p\n", __func__, head);
    dump_ring(head, num_descriptors);
}

// --- channels

void ddma_channel_open(ddma_channel &dch, const char *name, std::uint8_t channel)
{
    DBG_ASSERT_TEXT("!dch->is_open", !dch.is_open);
    dch = {.channel = channel, .is_open = true};
    str_copy(dch.name, sizeof dch.name, name);
    safetylock_init(dch.lock);
}

SCANERR ddma_channel_alloc_descriptors(ddma_channel &dch, std::int32_t num_descriptors)
{
    DBG_ASSERT_TEXT("dch->is_open", dch.is_open);
    SCANERR scerr = ddma_descriptor_list_alloc(dch.desc_list, dch.name, num_descriptors);
    if (scerr != SCANERR_NONE)
        return scerr;
    dch.head_desc = dch.tail_desc = dch.desc_list.list;
    set_flags(dch.tail_desc, DDMA_DESCRIPTOR_CONFIG_STOP);
    return SCANERR_NONE;
}

void ddma_channel_free_descriptors(ddma_channel &dch)
{
    DBG_ASSERT_TEXT("dch->is_open", dch.is_open);
    ddma_descriptor_list_free(dch.desc_list);
    dch.head_desc = dch.tail_desc = nullptr;
}

void ddma_channel_close(ddma_channel &dch)
{
    ddma_channel_free_descriptors(dch);
    safetylock_destroy(dch.lock);
    dch = {};
}

void ddma_channel_load(ddma_channel &dch, std::uint32_t address, std::uint32_t rows,
                       std::uint32_t bytes_per_row)
{
    DBG_ASSERT_TEXT_VALUE("((uint32_t)dma_dest & ~ICE_DMA_BYTE_ALIGN_MASK) == 0",
                          ICE_DMA_IS_ALIGNED(address), address);
    DBG_ASSERT_TEXT("dch->num_running < dch->desc_list.num_descriptors",
                    dch.tail_desc && dch.num_running < dch.desc_list.num_descriptors);
    ddma_descriptor *tail = dch.tail_desc;
    DBG_ASSERT_TEXT("DESCRIPTOR_OWNED_BY_BLOCK(dch->tail_desc)", tail->is_owned_by_block());
    // While nothing is loaded, the tail is free, and the ring goes on at the head.
    ddma_descriptor *next = tail->src_addr != 0 ? tail->next() : dch.head_desc;
    DBG_ASSERT(next->src_addr == 0);
    next->src_addr = next->fw_src_addr = address;
    next->length = rows * bytes_per_row;
    set_flags(next, DDMA_DESCRIPTOR_CONFIG_STOP | DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK);
    if (next != tail)
        clear_flags(tail, DDMA_DESCRIPTOR_CONFIG_STOP);
    dch.tail_desc = next;
    ++dch.num_running;
    ddma_channel_sanity("ddma_channel_load", __LINE__, dch);
}

void ddma_channel_sanity(const char *name, int line, const ddma_channel &dch)
{
    scanlog_print3("%s %d\n", name, line);
    DBG_ASSERT_TEXT("dch->head_desc != NULL", dch.head_desc);
    DBG_ASSERT_TEXT("dch->tail_desc != NULL", dch.tail_desc);
    std::int32_t sanity_count = 0, stop_count = 0;
    const ddma_descriptor *curr = dch.head_desc;
    do {
        const ddma_descriptor *prev = curr;
        ddma_descriptor_invalidate(prev);
        DBG_ASSERT_TEXT("curr->fw_next_descriptor_addr!=0", prev->fw_next_descriptor_addr != 0);
        curr = prev->next();
        DBG_ASSERT_TEXT("curr->fw_prev_descriptor_addr==prev",
                        curr->fw_prev_descriptor_addr == bus_address(prev));
        ++sanity_count;
        DBG_ASSERT_TEXT_VALUE("sanity_count<=dch->desc_list.num_descriptors",
                              sanity_count <= dch.desc_list.num_descriptors, sanity_count);
        if (curr->config_flags & DDMA_DESCRIPTOR_CONFIG_STOP)
            ++stop_count;
    } while (curr != dch.head_desc);
    DBG_ASSERT_VALUE(stop_count == 1, stop_count);
}

void ddma_channel_dump(const ddma_channel &dch)
{
    scanlog_print1("%s ch=%d name=\"%s\" head=%p tail=%p num_running=%d\n", __func__, dch.channel,
                   dch.name, dch.head_desc, dch.tail_desc, dch.num_running);
}

void ddma_channel_data_dump(const char *name, int line, const ddma_channel &dch,
                            std::uint32_t bytes_per_row)
{
    constexpr std::uint32_t shown = 64;
    scanlog_print1("%s %d\n", name, line);
    const ddma_descriptor *desc = dch.head_desc;
    DBG_ASSERT(desc);
    ddma_descriptor_dump(desc);
    if (desc->src_addr == 0 || bytes_per_row < shown)
        return;
    auto data = bus_pointer<std::uint8_t>(desc->fw_src_addr);
    cpu_dcache_invalidate_range(data, ice_dma_align_up(desc->length));
    for (std::uint32_t row = 0; row + bytes_per_row <= desc->length; row += bytes_per_row) {
        scanlog_hex_dump(data + row, shown);
        scanlog_hex_dump(data + row + bytes_per_row - shown, shown);
    }
}
