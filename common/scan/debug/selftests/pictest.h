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

void pictest_set_colors(scan_cmode cmode, pictest_run &run);
void pictest_pic_reset();
// Takes pixels from pic_ant_write(), and writes 16 bits for each.
void pictest_pic_test_input();
// Gives the write channels buffers, and starts them. When memory is short, it closes them instead,
// and returns SCANERR_OUT_OF_MEMORY.
[[nodiscard]] SCANERR pictest_setup_dma(const pictest_run &run);

// Rows through the write DMA, in mono and colour. Then PIC is ready for a scan. Returns
// SCANERR_NONE, even when the test was cancelled or memory was short.
SCANERR pic_run_tests();

// --- no command starts these two

// The write DMA's descriptors.
SCANERR picdma_descrip_test();
// Each pixel that the shading stage corrects, against the model below.
void pictest_prnudsnu();
// Tables and pixels begin with the given values, and each entry and pixel is larger by one than the
// last. `quad` is the same for all.
void run_prnudsnu_test(scan_cmode cmode, std::uint32_t pixels_per_row, std::uint32_t prnu_start,
                       std::uint32_t dsnu_start, std::uint8_t quad, std::uint32_t pixel_start,
                       const prnudsnu_config &config);
prnudsnu_config pic_prnudsnu_config_init();
std::uint16_t pic_prnudsnu_model(std::uint32_t pixel_in, std::uint32_t prnu, std::uint32_t dsnu,
                                 std::uint8_t quad, const prnudsnu_config &config);
