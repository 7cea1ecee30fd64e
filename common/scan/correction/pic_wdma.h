// pic_wdma.h: how corrected rows leave PIC: three write channels, one for each colour. A grey scan
// uses channel 0.
//
// The manager "piccwdma" (common/scan/buffers/ice_dma.h) has the buffers. A scan opens the channels
// here, gives them buffers, enables and launches them through the manager, and starts them all.
// Finished buffers come as messages PIC_WDMA_MSG_DATA.
//
// All rows of a channel have the same length, a multiple of 32 bytes. Threads that add or load
// buffers keep the PIC interrupt disabled meanwhile.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/ice_dma.h"

struct ddma_descriptor;

constexpr std::uint8_t PIC_WDMA_NUM_CHANNELS = 3;
constexpr std::uint32_t PIC_WDMA_MSG_DATA = 100;

// Sets the manager up. pic_onetime_init() calls it.
void pic_wdma_onetime_init();
// The manager, for everything that this header doesn't do.
ice_dma_mm &pic_wdma_get_manager();
// The number of descriptors in a channel's ring.
int pic_wdma_get_max_descriptors();

// --- for all channels

void pic_wdma_reset();
void pic_wdma_set_line_reverse(bool on);
void pic_wdma_set_bpp(std::uint32_t bits_per_pixel);  // 8 or 16
// The same, by a mode.
enum pic_wdma_bitpack : std::uint8_t { pic_wdma_16_bits = 0, pic_wdma_8_bits = 1 };
void pic_wdma_set_bitpack_mode(pic_wdma_bitpack mode);
pic_wdma_bitpack pic_wdma_get_bitpack_mode();
void pic_wdma_set_cfg_low(std::uint32_t flag);  // 0 or 1; nobody knows what it means
enum pic_wdma_output : std::uint8_t { pic_wdma_discard = 1, pic_wdma_to_memory = 2 };
void pic_wdma_set_output_mode(pic_wdma_output mode);
pic_wdma_output pic_wdma_get_output_mode();
// Each colour to its own channel.
void pic_wdma_set_routing();

// --- a scan

// Opens the channels for `total_rows` (above 0; for no end, ice_dma_run_forever() follows), with
// `num_buffers` empty descriptors each. Returns how many the last channel got, fewer when memory is
// short. 0: nothing is open.
int pic_wdma_open(std::span<const std::uint8_t> channels, int num_buffers, std::int32_t total_rows,
                  std::uint32_t bytes_per_row);
// Starts all open channels on what they were given.
void pic_wdma_start_all();
// Gives a buffer back with its memory, to be filled again. Clears the pointer.
void pic_wdma_add_icebuf(std::uint8_t channel, icebuf *&buffer);
// Stops and disables all channels, and takes the buffers back that they hadn't filled.
void pic_wdma_cancel();
// Frees what the channels still have. They must be disabled, with no buffer under way.
void pic_wdma_close();
// Halts when a channel's lists are broken, or one of its messages was lost.
void pic_wdma_sanity();

// --- a channel

void pic_wdma_channel_enable(std::uint8_t channel);
void pic_wdma_channel_disable(std::uint8_t channel);
bool pic_wdma_channel_is_enabled(std::uint8_t channel);
void pic_wdma_channel_reset(std::uint8_t channel);
void pic_wdma_channel_set_line_reverse(std::uint8_t channel, bool on);

// For tests that bring descriptors of their own: the channel's engine (see ddma.h), and its start.
std::uint32_t pic_wdma_channel_regs(std::uint8_t channel);
void pic_wdma_channel_start_at(std::uint8_t channel, ddma_descriptor *desc,
                               std::uint32_t line_size);

// Serves the channels' interrupts. PIC's interrupt handler calls it.
void pic_wdma_interrupt();

// --- debugging

void pic_wdma_channel_dump(std::uint8_t channel);
void pic_wdma_debug_dump();
void pic_wdma_clear_stats();
void pic_wdma_print_stats();
