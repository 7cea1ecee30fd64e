// icetest.h: the block that feeds the scan blocks from memory, in place of the image sensor.
// Self-tests use it on the scan task, and common/scan/test_input while a scan runs.
//
// It reads one 32-bit word for each pixel, and one line for each colour plane:
//
//     bits 0-15    value
//     bit 16       first of its line
//     bit 17       last of its line
//     bits 18-20   colour: 0 to 2, or 3 for mono
//
// A test gives it buffers through the manager "icetestidma", and gets them back with messages
// ICETEST_MSG_DATA; or it runs a single descriptor and waits for it.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/ddma_engine.h"
#include "common/scan/buffers/ice_dma.h"
#include "common/scan/settings/scanvar.h"

constexpr std::uint32_t ICETEST_MSG_DATA = 900;
constexpr std::uint8_t ICETEST_IDMA_NUM_CHANNELS = 1;

// Once, at the start.
SCANERR icetest_onetime_init();

void icetest_reset();
// Resets the block and prepares its DMA.
void icetest_setup();
// 1 or 2. What 1 is for isn't known.
void icetest_set_input_type(int type);
constexpr int icetest_usual_input = 2;
// Whether test pixels go to the scan blocks. Switches the block's interrupts as well.
void icetest_enable_path(bool on);
void icetest_interrupts_enable();
// Returns whether any was enabled.
bool icetest_interrupts_disable();
void icetest_dump();

// --- with the manager

ice_dma_mm &icetest_idma_manager();
// Returns the number of empty descriptors, 0 when memory is short.
int icetest_idma_open(int num_empties, std::int32_t total_rows, std::uint32_t bytes_per_row);
// Stops the DMA, and gives the buffers that it hasn't finished back to the manager.
void icetest_idma_cancel();
// Frees the manager's buffers. The DMA must be disabled.
void icetest_idma_close();
void icetest_idma_enable();
void icetest_idma_disable();
// Begins with the buffers that ice_dma_launch() has queued.
void icetest_idma_channel_start();
// Halts when the channel's lists are broken.
void icetest_idma_sanity();

// --- with a single descriptor, while the manager is closed

// Runs it, and returns when it is finished. The DMA must be enabled.
void icetest_idma_run_desc(ddma_descriptor *desc, std::uint32_t line_width_bytes);

// --- test pixels

// A pixel as the block reads it. `place` counts from 0 to `last`, the end of the line.
constexpr std::uint32_t icetest_pixel(std::uint32_t color, std::uint32_t place, std::uint32_t last,
                                      std::uint32_t value)
{
    return color << 18 | (place == 0 ? 1u << 16 : 0) | (place == last ? 1u << 17 : 0) | value;
}
constexpr std::uint32_t ICETEST_MONO = 3;

// Fills `buf` with `num_rows` lines, in which each pixel's value is its place. In colour, red,
// green and blue lines take turns, so `num_rows` is a multiple of 3.
void icetest_test_buffer_init(scan_cmode cmode, std::span<std::uint32_t> buf,
                              std::uint32_t pixels_per_row, std::uint32_t num_rows);

// Pushes a pattern through PIC, and halts when something else comes out. SCANERR_OUT_OF_MEMORY:
// there was no memory for the test.
SCANERR icetest_simple();
// The same, for the list of self-tests. Always returns SCANERR_NONE.
SCANERR icetest_test();
