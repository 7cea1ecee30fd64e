// stripdma.h: keeps the channels of the multi-strip DMA together: none may be more strips ahead of
// the others than there are slots.
//
// A slot stands for a strip, and has a bit for each channel that is done with it. The window of
// slots, from `bottom` up to `top`, moves on when all channels are done with its first strip. The
// caller serialises access.
#pragma once

#include <cstdint>
#include <span>

struct stripdma_slot {
    std::uint32_t mask;
    stripdma_slot *next;
};

struct stripdma {
    char name[13];
    std::span<stripdma_slot> slots;
    std::int32_t num_pending;           // strips that were begun and aren't complete
    std::uint32_t strip_complete_mask;  // all channels: see below
    bool stall;
    std::int32_t dupstall;
    stripdma_slot *bottom, *top;
};

// The bit of a channel.
constexpr std::uint32_t stripdma_read(unsigned channel)
{
    return 1u << (16 + channel);
}
constexpr std::uint32_t stripdma_write(unsigned channel)
{
    return 1u << channel;
}

void stripdma_init(stripdma *strips, const char *name, std::span<stripdma_slot> slots);
void stripdma_open_read(stripdma *strips, std::span<const std::uint8_t> channels);
void stripdma_open_write(stripdma *strips, std::span<const std::uint8_t> channels);
void stripdma_close(stripdma *strips);

// Whether the channel may begin another strip.
bool stripdma_try_push(stripdma *strips, std::uint32_t channel);
// The channel is done with its next strip. False: it is with all in the window.
bool stripdma_done(stripdma *strips, std::uint32_t channel);

// Between these no strip begins that no channel has begun.
void stripdma_stall(stripdma *strips);
void stripdma_unstall(stripdma *strips);

void stripdma_dump(const stripdma *strips);
