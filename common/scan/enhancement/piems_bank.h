// piems_bank.h: what the sources of the multi-strip DMA share.
#pragma once

#include "common/scan/buffers/ice_dma.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/enhancement/piems_dma.h"
#include "common/scan/enhancement/stripdma.h"

struct piems_strip_state {
    std::int32_t next_row;        // of the page, for the next buffer that the channel takes
    std::int32_t dma_strip_size;  // rows that PIE reads, or at most writes, for each strip
    std::int32_t xy_strip_size;   // rows from one strip to the next, unless `use_predictor` is set
    bool use_predictor;
    pie_strip_predictor predictor;  // without it, only next_read_row and next_write_row are used

    std::int32_t dma_strip[STRIP_BOUNDS];  // the strip that comes next, when `strip_ready` is set
    bool strip_ready;
    bool is_final_strip;  // the next strip is the page's last
    bool final_loaded;    // PIE has got that
    bool first_strip;     // reading: the page's first rows haven't come yet
    bool mf_pad, cs_pad;  // filter and colour shift need rows around each strip

    icebuf *pad_icebuf;     // for rows below the page
    std::uint8_t *top_pad;  // for rows above the page
};

// One direction of a bank.
struct piems_side {
    ice_dma_mm mm;
    std::span<piems_strip_state> states;
    // Loads the channel's next strip, if it can be done now.
    bool (*load_strip)(struct piems_bank &bank, std::uint8_t channel);
};

struct piems_bank {
    bool is_open;
    std::uint8_t banknum;
    piems_side read, write;
    ice_dma_channel read_channels[PIE_RDMA_NUM_CHANNELS];
    ice_dma_channel write_channels[PIE_WDMA_NUM_CHANNELS];
    piems_strip_state read_channel_strip_state[PIE_RDMA_NUM_CHANNELS];
    piems_strip_state write_channel_strip_state[PIE_WDMA_NUM_CHANNELS];
    stripdma strips;         // a channel's part in a strip counts as done when it is loaded
    stripdma_slot slots[3];  // one more than the window has strips
};

piems_bank &piems_get_bank();  // the current one
piems_bank &piems_get_bank(std::uint8_t banknum);

void piems_for_open_banks(auto action)
{
    for (std::uint8_t banknum = 0; banknum < PIEMS_NUM_BANKS; ++banknum) {
        if (piems_bank &bank = piems_get_bank(banknum); bank.is_open)
            action(bank);
    }
}

// Calls `action(state, channel)` for the open channels.
void piems_for_open_channels(piems_side &side, auto action)
{
    for (ice_dma_channel &ch : side.mm.channels) {
        if (ch.is_open)
            action(side.states[ch.channel], ch);
    }
}

// The same for the read channels of all open banks.
void piems_for_open_read_channels(auto action)
{
    piems_for_open_banks([&](piems_bank &bank) { piems_for_open_channels(bank.read, action); });
}

bool piems_load_read_strip(piems_bank &bank, std::uint8_t channel);
bool piems_load_write_strip(piems_bank &bank, std::uint8_t channel);

// Computes the bounds of the next strip, unless they are known.
void piems_next_strip(const piems_side &side, std::uint8_t channel);

// How many of the channel's strips are in the block: 0 or 1. An ice_dma_channel has no field for
// strips, and this block doesn't count rows in it, so running_rows holds the number of strips.
inline std::int32_t &piems_running_strips(ice_dma_channel &ch)
{
    return ch.running_rows;
}

// --- buffers of a channel

// Takes the oldest ready buffer, and notes its place in the page. Null when none is ready.
icebuf *piems_take_ready(piems_side &side, std::uint8_t channel);
// Adds the buffer to the running ones, from which strips are read, or to which they are written.
void piems_run(ice_dma_channel &ch, icebuf *buffer);
// The running buffer that holds the page row, or null.
icebuf *piems_running_with(const ice_dma_channel &ch, std::int32_t row);
icebuf *piems_newest_running(const ice_dma_channel &ch);  // or null
// Sends off the oldest running buffers, all but `keep`.
void piems_retire(piems_side &side, std::uint8_t channel, int keep);
