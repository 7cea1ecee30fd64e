// test_rows.h: sends test pixels from memory through the scan blocks, and waits for the rows that
// PIC writes. For self-tests on the scan task.
//
//     open the write channels and icetest_idma_open()
//     test_rows_fill_input()
//     test_rows_run()
//     test_rows_stop()
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "common/scan/support/scan_errors.h"

// Gives the test input `rows` lines, in buffers that `fill` fills with icetest_pixel() words.
// SCANERR_OUT_OF_MEMORY when memory is short.
SCANERR test_rows_fill_input(
    std::uint32_t rows, std::uint32_t rows_per_buffer, std::uint32_t pixels_per_row,
    const std::function<void(std::span<std::uint32_t> pixels, std::uint32_t rows)> &fill);

// Starts the test input, and reads the scan task's queue until it and all write channels are done.
// Calls `report` after each 5 s without a message, and waits on. SCANERR_CANCELLED: somebody
// stopped the test.
SCANERR test_rows_run(std::span<const std::uint8_t> pic_channels, void (*report)());

// Frees and closes everything. `result` is what the other two returned: after a failure or a
// cancel, buffers may still be on their way. Leaves PIC reset.
void test_rows_stop(std::span<const std::uint8_t> pic_channels, SCANERR result);
