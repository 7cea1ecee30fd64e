// stripdma.h: which channels of the PIE have finished which strips.
//
// The PIE works in strips. A strip is done when every open read and write channel has done its
// part. Channels may run ahead of each other by the strips of a window, whose oldest is `bottom`.
// The caller decides what counts as done, and serialises access.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/support/scan_errors.h"

struct stripdma_slot {
    std::uint32_t mask;  // the channels that are done with the strip
    stripdma_slot *next;
};

struct stripdma {
    char name[13];
    std::span<stripdma_slot> slots;     // a ring
    std::int32_t num_pending;           // strips begun and not done
    std::uint32_t strip_complete_mask;  // the channels that a strip needs
    bool stall;                         // no strip may begin
    std::int32_t dupstall;              // further requests to stall, for stripdma_dump() alone
    stripdma_slot *bottom;
    stripdma_slot *top;  // behind the window
};

// Read channel c is bit 16 + c of a mask, and write channel c is bit c.
constexpr std::uint32_t stripdma_read(unsigned channel)
{
    return 1u << (16 + channel);
}
constexpr std::uint32_t stripdma_write(unsigned channel)
{
    return 1u << channel;
}

// The window has one strip less than there are slots.
void stripdma_init(stripdma &sd, const char *name, std::span<stripdma_slot> slots);
// Sets the channels that a strip needs. Opening channels adds them.
void stripdma_set_complete_mask(stripdma &sd, std::uint32_t mask);
void stripdma_open_read(stripdma &sd, std::span<const std::uint8_t> channels);
void stripdma_open_write(stripdma &sd, std::span<const std::uint8_t> channels);
// Forgets channels and strips.
void stripdma_close(stripdma &sd);

// Whether the channels may begin another strip: SCANERR_NONE, or SCANERR_NO_ENTRY when they are
// ahead by the whole window.
SCANERR stripdma_try_push(const stripdma &sd, std::uint32_t mask);
// Notes that the channels have done their part of their next strip. SCANERR_NO_ENTRY: one had done
// that for the whole window already.
SCANERR stripdma_done(stripdma &sd, std::uint32_t mask);

// Close the window behind the strips that have begun, and open it again. However often it was
// closed, one call opens it.
void stripdma_stall(stripdma &sd);
void stripdma_unstall(stripdma &sd);

void stripdma_dump(const stripdma &sd);
