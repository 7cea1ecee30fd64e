// icefile_input.h: gives the lines of a picture to the running scan, in the place of the sensor's.
// common/scan/debug/icetest/icetest.h says how their pixels are coded.
//
// The scan must have been started with "scan config icefile". For each row, a colour scan takes a
// red, a green and a blue line. One thread uses this.
#pragma once

#include <span>

#include "common/base/memory/memory.h"
#include "common/scan/buffers/ddma.h"
#include "common/scan/manager/icefile.h"
#include "common/scan/support/scan_errors.h"

class icefile_input {
public:
    static constexpr std::uint32_t lines_per_buffer = 128;

    icefile_input() = default;
    ~icefile_input() { close(); }
    icefile_input(const icefile_input &) = delete;

    // SCANERR_NOT_PERMITTED: it is open already, or no scan runs. SCANERR_INVALID_PARAM: the scan
    // takes no picture. SCANERR_OUT_OF_MEMORY: the buffer can't be had.
    SCANERR open();
    // Drops what wasn't flushed.
    void close();
    bool is_open() const { return desc_ != nullptr; }

    // The rows and pixels that the scan wants.
    const icefile_image_info &image() const { return image_; }
    std::uint32_t bytes_per_line() const { return 4 * image_.pixels_per_row; }
    // 1, or 3 for a colour scan.
    std::uint32_t lines_per_row() const;

    // Write bytes to the beginning of free_room(), and add() their number. The scan gets them when
    // the buffer is full, and the last ones with flush(). Both wait until it has room for them.
    // SCANERR_CANCELLED: the scan has ended. SCANERR_TIMEDOUT: it has taken nothing for 30 seconds.
    std::span<std::uint8_t> free_room();
    SCANERR add(std::uint32_t bytes);
    // SCANERR_INVALID_PARAM: the last line isn't whole. It is dropped.
    SCANERR flush();

private:
    SCANERR feed(std::uint32_t lines);
    SCANERR wait_for_room(std::uint32_t &lines) const;
    void run_dma(std::uint32_t first_line, std::uint32_t lines);

    icefile_image_info image_{};
    ddma_descriptor *desc_ = nullptr;
    mem_owner<std::uint8_t> buffer_;
    std::uint32_t bytes_ = 0;      // in the buffer
    std::uint32_t lines_fed_ = 0;  // since the start
};
