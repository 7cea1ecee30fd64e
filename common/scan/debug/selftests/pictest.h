// pictest.h: self-tests of PIC, which run on the scan task. No sensor takes part: pixels come from
// the processor, or from memory through the test input block. A fault of the hardware halts.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/correction/pic_shading.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_errors.h"

// What a run sends and expects: one channel for mono, three for colour.
struct pictest_run {
    std::span<const std::uint8_t> channels;
    std::uint32_t first_color;  // the code of channel 0 in test pixels
    int buffers_per_channel;
    std::uint32_t total_rows;
    std::uint32_t rows_per_buffer;
    std::uint32_t pixels_per_row;
    std::uint32_t bytes_per_row;
};

// Sets the run's channels and first colour.
void pictest_set_colors(scan_cmode cmode, pictest_run &run);
// Leaves PIC's interrupts on.
void pictest_pic_reset();
// Resets PIC, and has it take pixels from pic_ant_write() and write 16 bits for each.
void pictest_pic_test_input();
// Sends such a pixel of a channel. `place` counts from 0 in its line.
void pictest_send_pixel(const pictest_run &run, std::uint8_t channel, std::uint32_t place,
                        std::uint32_t value);
// Gives the write channels buffers, and starts them. When memory is short, it closes them instead,
// and returns SCANERR_OUT_OF_MEMORY.
[[nodiscard]] SCANERR pictest_setup_dma(const pictest_run &run);

// Rows through the write DMA, in mono and colour. Then PIC is ready for a scan. Returns
// SCANERR_NONE, even when the test was cancelled or memory was short.
SCANERR pic_run_tests();

// --- no command starts these

// The write DMA's descriptors. SCANERR_OUT_OF_MEMORY: there was no memory for the test.
SCANERR picdma_descrip_test();
// Each pixel that the shading stage corrects, against the model below.
void pictest_prnudsnu();

// The first values of a run. Each further gain, dark level and pixel is larger by one.
struct pictest_shading_start {
    std::uint32_t prnu, dsnu;
    std::uint8_t quad;  // the same for all entries
    std::uint32_t pixel;
};
void run_prnudsnu_test(scan_cmode cmode, std::uint32_t pixels_per_row,
                       const pictest_shading_start &start, const prnudsnu_config &config);
// With this configuration no pixel changes, whatever the table holds: its values count 0 times.
prnudsnu_config pic_prnudsnu_config_init();
// As for a scan: a gain of 1 + prnu / 1024, dark levels in units of 16, and no quadratic term.
prnudsnu_config pictest_scan_config();
// What the stage makes of a pixel whose table entry has this gain, dark level and coefficient.
std::uint16_t pic_prnudsnu_model(std::uint32_t pixel_in, std::uint32_t prnu, std::uint32_t dsnu,
                                 std::uint8_t quad, const prnudsnu_config &config);
