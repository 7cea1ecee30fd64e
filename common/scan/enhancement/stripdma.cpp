/*
 * Tracks strips in a ring of slots, each with a mask of the channels that have finished it. The
 * slots from `bottom` up to, but not including, `top` are the window. stripdma_done() marks strips
 * from the oldest on, and retire() then drops complete ones from the front and moves `top` along,
 * unless the window is stalled. As a channel marks the first strip that lacks it, its marks have
 * no gaps, and stripdma_try_push() can tell from them whether it has a strip left. Channels must
 * be opened before they are used, as check_mask() asserts.
 */
#include "common/scan/enhancement/stripdma.h"

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::uint32_t write_bits = 0xFFFF, read_bits = write_bits << 16;

void check_mask(const stripdma &sd, const char *who, std::uint32_t new_mask)
{
    DBG_ASSERT(new_mask);
    if ((new_mask & sd.strip_complete_mask) == new_mask)
        return;
    scanlog_print1("%s %s read=0x%04x write=0x%04x\n", who, sd.name, new_mask >> 16,
                   new_mask & write_bits);
    stripdma_dump(sd);
    DBG_ASSERT_TEXT_VALUE("(new_mask & stripdma->strip_complete_mask) == new_mask", false,
                          new_mask);
}

// Frees the oldest strips that all channels have done.
void retire(stripdma &sd)
{
    // Stops at the first strip that still lacks a channel, so strips leave in order.
    while (sd.bottom != sd.top && sd.bottom->mask == sd.strip_complete_mask) {
        --sd.num_pending;
        DBG_ASSERT_TEXT("stripdma->num_pending >=0", sd.num_pending >= 0);
        // A mask of 0 says that a strip hasn't begun. stripdma_done() and stripdma_stall() rely on
        // that when the ring comes round to this slot.
        sd.bottom->mask = 0;
        sd.bottom = sd.bottom->next;
        // While stalled, the window shrinks with each strip that is done, until `bottom` meets
        // `top` and it is empty.
        if (!sd.stall)
            sd.top = sd.top->next;
    }
}

void open_channels(stripdma &sd, const char *who, std::span<const std::uint8_t> channels,
                   std::uint32_t (*bit_of)(unsigned channel))
{
    for (std::uint8_t channel : channels)
        sd.strip_complete_mask |= bit_of(channel);
    scanlog_print2("%s mask=%x\n", who, sd.strip_complete_mask);
}

}  // namespace

void stripdma_init(stripdma &sd, const char *name, std::span<stripdma_slot> slots)
{
    // With 4 slots, the window is the first 3. One slot stays outside, because `top` equal to
    // `bottom` means an empty window.
    sd = {.slots = slots, .bottom = &slots.front(), .top = &slots.back()};
    str_copy(sd.name, sizeof sd.name, name);
    for (std::size_t i = 0; i < slots.size(); ++i)
        slots[i] = {0, &slots[(i + 1) % slots.size()]};
}

void stripdma_set_complete_mask(stripdma &sd, std::uint32_t mask)
{
    sd.strip_complete_mask = mask;
}

void stripdma_open_read(stripdma &sd, std::span<const std::uint8_t> channels)
{
    DBG_ASSERT_TEXT("((stripdma->strip_complete_mask>>16) & 0xffff) == 0",
                    (sd.strip_complete_mask & read_bits) == 0);
    open_channels(sd, __func__, channels, stripdma_read);
}

void stripdma_open_write(stripdma &sd, std::span<const std::uint8_t> channels)
{
    DBG_ASSERT_TEXT("((stripdma->strip_complete_mask) & 0xffff) == 0",
                    (sd.strip_complete_mask & write_bits) == 0);
    open_channels(sd, __func__, channels, stripdma_write);
}

void stripdma_close(stripdma &sd)
{
    if (sd.strip_complete_mask == 0)
        return;
    // stripdma_init() clears the record before it copies the name, so it can't be given sd.name
    // itself.
    char name[sizeof sd.name];
    str_copy(name, sizeof name, sd.name);
    stripdma_init(sd, name, sd.slots);
}

SCANERR stripdma_try_push(const stripdma &sd, std::uint32_t mask)
{
    check_mask(sd, __func__, mask);
    // What is left in `mask` are the channels that are done with every strip of the window.
    for (const stripdma_slot *slot = sd.bottom; slot != sd.top && mask != 0; slot = slot->next)
        mask &= slot->mask;
    // A channel loses its bit at the first strip that it hasn't done. One bit left is enough to
    // refuse them all, and an empty window leaves the whole mask.
    return mask == 0 ? SCANERR_NONE : SCANERR_NO_ENTRY;
}

SCANERR stripdma_done(stripdma &sd, std::uint32_t mask)
{
    check_mask(sd, __func__, mask);
    // Marks each channel in the first strip that doesn't have it yet.
    for (stripdma_slot *slot = sd.bottom; slot != sd.top && mask != 0; slot = slot->next) {
        // The first channel to finish its part makes the strip count as pending.
        if (slot->mask == 0)
            ++sd.num_pending;
        // Channels that had marked this strip already go on to the next. If the first two slots
        // hold 0x10000 and 0, a mask of 0x10001 turns them into 0x10001 and 0x10000.
        std::uint32_t was_done = slot->mask & mask;
        slot->mask |= mask;
        mask = was_done;
    }
    retire(sd);
    return mask == 0 ? SCANERR_NONE : SCANERR_NO_ENTRY;
}

void stripdma_stall(stripdma &sd)
{
    if (sd.stall) {
        ++sd.dupstall;
        return;
    }
    sd.stall = true;
    // The first strip that hasn't begun becomes the new `top`, so slower channels can still finish
    // those before it. If none has begun, the window is empty.
    stripdma_slot *slot = sd.bottom;
    while (slot->mask != 0) {
        slot = slot->next;
        DBG_ASSERT_TEXT("stripdma->top != stripdma->bottom", slot != sd.bottom);
    }
    sd.top = slot;
}

void stripdma_unstall(stripdma &sd)
{
    if (!sd.stall)
        return;
    sd.stall = false;
    // Restores the full window, which ends one slot before `bottom`, wherever `bottom` has got to
    // during the stall.
    while (sd.top->next != sd.bottom)
        sd.top = sd.top->next;
}

void stripdma_dump(const stripdma &sd)
{
    scanlog_print1("stripdma %s mask=0x%08x num_strips=%d pending=%d stall=%d dupstall=%d\n",
                   sd.name, sd.strip_complete_mask, sd.slots.size(), sd.num_pending, sd.stall,
                   sd.dupstall);
    scanlog_print1("stripdma %s bottom=%p top=%p\n", sd.name, sd.bottom, sd.top);
    int i = 0;
    for (const stripdma_slot *slot = sd.bottom; slot != sd.top; slot = slot->next)
        scanlog_print1("stripdma %s %d %p 0x%08x\n", sd.name, i++, slot, slot->mask);
}
