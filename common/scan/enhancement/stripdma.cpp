#include "common/scan/enhancement/stripdma.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::uint32_t read_channels = 0xFFFF0000;
constexpr std::uint32_t write_channels = 0x0000FFFF;

void open(stripdma *strips, std::span<const std::uint8_t> channels,
          std::uint32_t (*bit_of)(unsigned channel), const char *caller)
{
    for (std::uint8_t channel : channels)
        strips->strip_complete_mask |= bit_of(channel);
    scanlog_print2("%s mask=%x\n", caller, strips->strip_complete_mask);
}

// The slots are a circle: nothing lies behind the one before `bottom`.
stripdma_slot *last_slot(const stripdma *strips)
{
    stripdma_slot *slot = strips->bottom;
    while (slot->next != strips->bottom)
        slot = slot->next;
    return slot;
}

void retire_complete(stripdma *strips)
{
    while (strips->bottom != strips->top && strips->bottom->mask == strips->strip_complete_mask) {
        --strips->num_pending;
        DBG_ASSERT_TEXT("stripdma->num_pending >=0", strips->num_pending >= 0);
        strips->bottom->mask = 0;
        strips->bottom = strips->bottom->next;
        if (strips->top->next->mask == 0 && !strips->stall)
            strips->top = strips->top->next;
    }
}

}  // namespace

void stripdma_init(stripdma *strips, const char *name, std::span<stripdma_slot> slots)
{
    *strips = {.slots = slots, .bottom = &slots.front(), .top = &slots.back()};
    dbg_snprintf(strips->name, sizeof strips->name, "%s", name);
    for (std::size_t i = 0; i < slots.size(); ++i)
        slots[i] = {.mask = 0, .next = &slots[(i + 1) % slots.size()]};
}

void stripdma_open_read(stripdma *strips, std::span<const std::uint8_t> channels)
{
    DBG_ASSERT_TEXT("((stripdma->strip_complete_mask>>16) & 0xffff) == 0",
                    (strips->strip_complete_mask & read_channels) == 0);
    open(strips, channels, stripdma_read, __func__);
}

void stripdma_open_write(stripdma *strips, std::span<const std::uint8_t> channels)
{
    DBG_ASSERT_TEXT("((stripdma->strip_complete_mask) & 0xffff) == 0",
                    (strips->strip_complete_mask & write_channels) == 0);
    open(strips, channels, stripdma_write, __func__);
}

void stripdma_close(stripdma *strips)
{
    if (strips->strip_complete_mask == 0)
        return;
    char name[sizeof strips->name];
    dbg_snprintf(name, sizeof name, "%s", strips->name);
    stripdma_init(strips, name, strips->slots);
}

bool stripdma_try_push(stripdma *strips, std::uint32_t new_mask)
{
    DBG_ASSERT(new_mask);
    if (new_mask & ~strips->strip_complete_mask) {
        scanlog_print1("%s %s read=0x%04x write=0x%04x\n", __func__, strips->name, new_mask >> 16,
                       new_mask & write_channels);
        stripdma_dump(strips);
        DBG_ASSERT_TEXT("(new_mask & stripdma->strip_complete_mask) == new_mask", false);
    }
    for (const stripdma_slot *slot = strips->bottom; slot != strips->top; slot = slot->next) {
        new_mask &= slot->mask;
        if (new_mask == 0)
            return true;
    }
    return false;
}

bool stripdma_done(stripdma *strips, std::uint32_t new_mask)
{
    DBG_ASSERT(new_mask);
    DBG_ASSERT_TEXT("(new_mask & stripdma->strip_complete_mask) == new_mask",
                    (new_mask & strips->strip_complete_mask) == new_mask);
    for (stripdma_slot *slot = strips->bottom; slot != strips->top && new_mask != 0;
         slot = slot->next) {
        std::uint32_t done_before = slot->mask & new_mask;
        if (slot->mask == 0)
            ++strips->num_pending;
        slot->mask |= new_mask;
        new_mask = done_before;
    }
    retire_complete(strips);
    return new_mask == 0;
}

void stripdma_stall(stripdma *strips)
{
    if (strips->stall) {
        ++strips->dupstall;
        return;
    }
    strips->stall = true;
    strips->top = strips->bottom;
    while (strips->top->mask != 0) {
        strips->top = strips->top->next;
        DBG_ASSERT_TEXT("stripdma->top != stripdma->bottom", strips->top != strips->bottom);
    }
}

void stripdma_unstall(stripdma *strips)
{
    if (!strips->stall)
        return;
    strips->stall = false;
    strips->top = last_slot(strips);
}

void stripdma_dump(const stripdma *strips)
{
    const char *name = strips->name;
    dbg_printf("stripdma %s mask=0x%08x num_strips=%d pending=%d stall=%d dupstall=%d\n", name,
               strips->strip_complete_mask, static_cast<int>(strips->slots.size()),
               strips->num_pending, strips->stall, strips->dupstall);
    dbg_printf("stripdma %s bottom=%p top=%p\n", name, strips->bottom, strips->top);
    int index = 0;
    for (const stripdma_slot *slot = strips->bottom; slot != strips->top; slot = slot->next)
        dbg_printf("stripdma %s %d %p 0x%08x\n", name, index++, slot, slot->mask);
}
