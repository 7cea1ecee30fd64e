// spi_transfer_dma.cpp: transfers by two channels of the central DMA, one for each direction.

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/spi/spi_block.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t dma_both_ways = 3;  // the bits of DMACR
enum dma_flag : std::uint32_t { receive_done = 1, transmit_done = 2 };

// Where the received bytes go when there is no buffer.
alignas(32) std::uint32_t dropped[8];

cdma_config_t config_for(const spi_handle_t *my_handle)
{
    bool swaps_bytes = my_handle->bus_config.endian == spi_ab_to_ba;
    return {.source_endian = cdma_little_endian,
            .destination_endian = swaps_bytes ? cdma_big_endian : cdma_little_endian,
            .source_peripheral = my_handle->device_info->receive_dma_id,
            .destination_peripheral = my_handle->device_info->transmit_dma_id};
}

void configure(const spi_handle_t *my_handle, bool has_data, bool has_buffer)
{
    cdma_width_t width = spi_word_size(my_handle) == 1 ? cdma_1_byte : cdma_2_bytes;
    cdma_config_t transmit = config_for(my_handle);
    transmit.flow_control = cdma_memory_to_peripheral;
    transmit.source_burst = cdma_long_burst;
    transmit.source_width = cdma_4_bytes;
    transmit.destination_width = width;
    transmit.source_increment = has_data;
    CdmaSetConfig(my_handle->block->cdma_tx_handle, &transmit);

    cdma_config_t receive = config_for(my_handle);
    receive.flow_control = cdma_peripheral_to_memory;
    receive.destination_burst = cdma_long_burst;
    receive.source_width = width;
    receive.destination_width = cdma_4_bytes;
    receive.destination_increment = has_buffer;
    CdmaSetConfig(my_handle->block->cdma_rx_handle, &receive);
}

void finish(spi_handle_t *my_handle)
{
    spi_write_bits(my_handle, DMACR, dma_both_ways, 0);
    spi_end_transfer(my_handle);
}

// The last byte comes after the last was sent, so this ends a transfer with a callback.
void on_received(void *handle, std::uint32_t)
{
    auto *my_handle = static_cast<spi_handle_t *>(handle);
    if (!my_handle->dma_callback) {
        tx_event_flags_set(my_handle->block->cdma_flags, receive_done, TX_OR);
        return;
    }
    finish(my_handle);
    my_handle->dma_callback(my_handle->dma_argument, OK);
}

void on_transmitted(void *handle, std::uint32_t)
{
    auto *my_handle = static_cast<spi_handle_t *>(handle);
    if (!my_handle->dma_callback)
        tx_event_flags_set(my_handle->block->cdma_flags, transmit_done, TX_OR);
}

}  // namespace

int spi_transfer_dma(spi_handle_t *my_handle, std::uint32_t count, const void *data, void *buffer,
                     spi_callback_t callback, void *argument)
{
    DBG_ASSERT(0 != count);
    if (buffer && bus_address(buffer) % cpu_get_dcache_line_size() != 0)
        return -1;
    spi_begin_transfer(my_handle, int_transmit_overflow);
    DBG_ASSERT(spi_dma_option_enabled == my_handle->bus_config.dma_option);
    configure(my_handle, data, buffer);
    my_handle->dma_callback = callback;
    my_handle->dma_argument = argument;

    spi_block_t &block = *my_handle->block;
    std::uint32_t data_register = my_handle->device_info->base + DR;
    auto expected = static_cast<int>(count);
    int cdma_rx_res =
        CdmaTransfer(block.cdma_rx_handle, data_register, bus_address(buffer ? buffer : dropped),
                     count, 0, on_received, my_handle);
    DBG_ASSERT_TEXT_VALUE("cdma_rx_res == count", cdma_rx_res == expected, cdma_rx_res);
    int cdma_tx_res = CdmaTransfer(block.cdma_tx_handle, bus_address(data ? data : &spi_no_data),
                                   data_register, count, 0, on_transmitted, my_handle);
    DBG_ASSERT_TEXT_VALUE("cdma_tx_res == count", cdma_tx_res == expected, cdma_tx_res);
    spi_write(my_handle, DMACR, dma_both_ways);
    if (callback)
        return OK;

    std::uint32_t actual;
    tx_status tx_res = tx_event_flags_get(block.cdma_flags, receive_done | transmit_done,
                                          TX_AND_CLEAR, &actual, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(TX_SUCCESS == tx_res, tx_res);
    finish(my_handle);
    return OK;
}
