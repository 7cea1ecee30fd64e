// spi_selftest.h: what the driver's tests share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>

#include "common/base/memory/memory.h"

// Where a test failed.
enum spi_failure : int {
    spi_test_passed,
    spi_no_memory,
    spi_start_rate_is_wrong,
    spi_config_differs,
    spi_rate_is_wrong,
    spi_cpu_transfer_failed,
    spi_dma_start_failed,
    spi_dma_did_not_end,
    spi_synchronous_dma_failed,
    spi_close_failed,
};

// Two buffers that begin at a cache line. False when memory is short.
class spi_test_buffers {
public:
    explicit spi_test_buffers(std::uint32_t size);
    explicit operator bool() const { return write_buffer_ && read_buffer_; }

    std::uint8_t *write_buffer() const { return write_buffer_.get(); }
    std::uint8_t *read_buffer() const { return read_buffer_.get(); }

    // Puts 0, 1, 2 ... into the write buffer, and the same byte everywhere into the read buffer.
    void fill(std::uint32_t count, std::uint8_t read_fill) const
    {
        std::iota(write_buffer(), write_buffer() + count, std::uint8_t{0});
        std::fill_n(read_buffer(), count, read_fill);
    }

private:
    mem_owner<std::uint8_t> write_buffer_;
    mem_owner<std::uint8_t> read_buffer_;
};

// The control panel's device.
constexpr std::uint32_t spi_panel_block = 0, spi_panel_slave = 0;

// A row of dots, as the panel shows them.
constexpr std::uint8_t spi_panel_pattern[32] = {
    0x08, 0x08, 0x88, 0xFF, 0x48, 0x10, 0x4C, 0xC4, 0x01, 0x11, 0x20, 0x1F, 0x20, 0x20, 0x12, 0x15,
    0x75, 0x46, 0x44, 0xC4, 0x54, 0x4C, 0x00, 0x00, 0x0C, 0x04, 0x0A, 0x09, 0x10, 0x20, 0x00, 0x00,
};
