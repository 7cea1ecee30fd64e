// spi_transfer_cpu.cpp: transfers word by word.
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/spi/spi_block.h"

namespace {

constexpr std::uint32_t round_usec = 30;  // the least time between two frames

std::uint16_t swap(std::uint16_t word)
{
    return static_cast<std::uint16_t>(word << 8 | word >> 8);
}

bool swaps(const spi_handle_t *my_handle)
{
    return my_handle->bus_config.endian == spi_ab_to_ba;
}

std::uint32_t load(const spi_handle_t *my_handle, const std::uint8_t *bytes)
{
    if (spi_word_size(my_handle) == 1)
        return *bytes;
    std::uint16_t word;
    std::memcpy(&word, bytes, sizeof word);
    return swaps(my_handle) ? swap(word) : word;
}

void store(const spi_handle_t *my_handle, std::uint8_t *bytes, std::uint32_t frame)
{
    auto word = static_cast<std::uint16_t>(frame);
    if (spi_word_size(my_handle) == 2 && swaps(my_handle))
        word = swap(word);
    std::memcpy(bytes, &word, spi_word_size(my_handle));
}

// Sleeps until the interrupt tells that the transmit FIFO has room.
void await_room(const spi_handle_t *my_handle)
{
    std::uint32_t actual;
    spi_write(my_handle, IMR, int_transmit_empty);
    tx_event_flags_get(spi_flags, 1u << my_handle->device_info->block, TX_OR_CLEAR, &actual,
                       TX_WAIT_FOREVER);
}

}  // namespace

int spi_transfer_cpu(spi_handle_t *my_handle, std::uint32_t count, const void *data, void *buffer)
{
    spi_begin_transfer(my_handle, 0);
    std::uint32_t size = spi_word_size(my_handle);
    DBG_ASSERT(0 == count % size);
    // No more bytes may be in flight than the receive FIFO holds, with some room to spare.
    std::uint32_t most_in_flight = (my_handle->device_info->fifo_depth - 2) * size;
    auto *source = static_cast<const std::uint8_t *>(data);
    auto *target = static_cast<std::uint8_t *>(buffer);
    std::uint32_t bytes_transmitted = 0, bytes_received = 0;
    while (bytes_received < count) {
        cpu_spin_delay_usec(round_usec);
        if (bytes_transmitted < count && !(spi_read(my_handle, SR) & sr_has_room))
            await_room(my_handle);
        if (bytes_transmitted < count && bytes_transmitted - bytes_received < most_in_flight) {
            spi_write(my_handle, DR,
                      source ? load(my_handle, source + bytes_transmitted) : spi_no_data);
            bytes_transmitted += size;
        }
        while (!spi_rx_empty(my_handle)) {
            std::uint32_t frame = spi_read(my_handle, DR);
            if (target)
                store(my_handle, target + bytes_received, frame);
            bytes_received += size;
        }
    }
    DBG_ASSERT(bytes_transmitted == bytes_received);
    DBG_ASSERT(bytes_received == count);
    std::uint32_t tx_fifo_level = spi_read(my_handle, TXFLR);
    DBG_ASSERT(0 == tx_fifo_level);
    spi_end_transfer(my_handle);
    return OK;
}
