// spi_panel_frames.cpp: test frames for the control panel's display, and a query of its keys.
#include <cstring>

#include "common/base/shell/cmd.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/spi/spi_block.h"
#include "common/devices/spi/spi_selftest.h"

namespace {

constexpr std::uint32_t header_size = 6;
constexpr std::uint32_t rows = 8;
constexpr std::uint32_t frame_size = header_size + rows * sizeof spi_panel_pattern;
constexpr std::uint32_t told_length = frame_size - 3;  // what follows the length in the header

constexpr std::uint8_t draw_line = 0x02;

// The page of dots at which each half of the display begins.
constexpr std::uint8_t first_page[] = {0, 2};

// Sends the write buffer to the panel, and receives as much.
spi_failure spi_panel_transfer(const spi_test_buffers &buffers, std::uint32_t count)
{
    constexpr spi_bus_config_t config = {.frequency_in_khz = 1000,
                                         .clk_phase = spi_clk_ph_high,
                                         .clk_polarity = spi_clk_pol_low,
                                         .data_frame_size = spi_dfs_08,
                                         .endian = spi_ab_to_ab,
                                         .dma_option = spi_dma_option_disabled};
    spi_handle_t *handle;
    std::fill_n(buffers.read_buffer(), frame_size, std::uint8_t{0xFF});
    if (spi_open(spi_panel_block, spi_panel_slave, &handle) != OK) {
        cmd_printf("SPI: CPU Fast Test Skipping Block %ld - It's open already!\n", spi_panel_block);
        return spi_test_passed;
    }
    handle->loopback = false;
    spi_set_config(handle, &config);
    spi_set_cs(handle, spi_cs_state_enabled);
    int result = spi_transfer_cpu(handle, count, buffers.write_buffer(), buffers.read_buffer());
    spi_set_cs(handle, spi_cs_state_disabled);
    spi_close(handle);
    return result == OK ? spi_test_passed : spi_cpu_transfer_failed;
}

// A frame without dots. What the header's bytes around the page mean is the controller's secret.
void prepare_frame(const spi_test_buffers &buffers, unsigned half)
{
    const std::uint8_t header[header_size] = {draw_line, told_length >> 8,     told_length & 0xFF,
                                              0,         first_page[half - 1], 16};
    std::fill_n(buffers.write_buffer(), frame_size, std::uint8_t{0});
    std::memcpy(buffers.write_buffer(), header, sizeof header);
}

}  // namespace

spi_failure spi_panel_test_frame(unsigned half)
{
    spi_test_buffers buffers{frame_size};
    if (!buffers)
        return spi_no_memory;
    prepare_frame(buffers, half);
    for (std::uint32_t row = 0; row < rows; ++row)
        std::memcpy(buffers.write_buffer() + header_size + row * sizeof spi_panel_pattern,
                    spi_panel_pattern, sizeof spi_panel_pattern);
    LOG_LINE(spi_log_id, LOG_NOTICE, "\n==%d== i:%lu, string dot data:%d,buflen:%lu ====\n", half,
             rows, told_length, frame_size);
    return spi_panel_transfer(buffers, frame_size);
}

spi_failure spi_panel_test_clear(unsigned half)
{
    spi_test_buffers buffers{frame_size};
    if (!buffers)
        return spi_no_memory;
    prepare_frame(buffers, half);
    return spi_panel_transfer(buffers, frame_size);
}

spi_failure spi_panel_test_key()
{
    spi_test_buffers buffers{frame_size};
    if (!buffers)
        return spi_no_memory;
    constexpr std::uint8_t ask_for_keys = 0x80;
    constexpr std::uint8_t question[] = {ask_for_keys, 0, 1, 0};  // with one byte after the length
    std::memcpy(buffers.write_buffer(), question, sizeof question);
    spi_failure result = spi_panel_transfer(buffers, sizeof question);
    tx_thread_sleep(1);  // nobody knows why: the answer came with the transfer
    const std::uint8_t *answer = buffers.read_buffer();
    cmd_printf(" key read_buffer[0]=0x%x,read_buffer[1]=0x%x,read_buffer[2]=0x%x,"
               "read_buffer[3]=0x%x\n",
               answer[0], answer[1], answer[2], answer[3]);
    return result;
}
