// spi_block.h: the driver's records and the registers of a block. Only the driver's own sources use
// them.
#pragma once

#include <cstdint>
#include <span>

#include "common/base/debug/logger.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/config/spi_config.h"
#include "common/devices/spi/spi.h"
#include "kits/kernel/kernel.h"

enum spi_register : std::uint32_t {
    CTRLR0 = 0x00,  // the frames' size and form
    SSIENR = 0x08,  // bit 0 enables the block
    MWCR = 0x0C,    // for Microwire, another protocol
    SER = 0x10,     // the selected device's bit
    BAUDR = 0x14,   // the divisor of the bus clock
    TXFTLR = 0x18,  // the levels at which the FIFOs interrupt
    RXFTLR = 0x1C,
    TXFLR = 0x20,  // the frames that are in the FIFOs
    RXFLR = 0x24,
    SR = 0x28,   // status
    IMR = 0x2C,  // interrupts: those that are enabled, pending, and pending whether enabled or not
    ISR = 0x30,
    RISR = 0x34,
    // Reading these clears interrupts: a transmit overflow, which the value tells; that of a second
    // master on the bus; and all.
    TXOICR = 0x38,
    MSTICR = 0x44,
    ICR = 0x48,
    DMACR = 0x4C,    // enables the requests for DMA
    DMATDLR = 0x50,  // the levels at which the FIFOs make them
    DMARDLR = 0x54,
    DR = 0x60,  // a frame: writing sends it, reading takes the next that was received
};

// Bits of SR.
constexpr std::uint32_t sr_busy = 1u << 0;
constexpr std::uint32_t sr_has_room = 1u << 1;
constexpr std::uint32_t sr_has_received = 1u << 3;

// Bits of IMR.
constexpr std::uint32_t int_transmit_empty = 1u << 0;  // down to the level of TXFTLR
constexpr std::uint32_t int_transmit_overflow = 1u << 1;

constexpr logger_log_id_t spi_log_id = logger_id(LOG_DEVICES, 16);

constexpr std::uint32_t SPI_HANDLE_COOKIE = 0x61535049;  // "aSPI", in each valid handle

// A block: its bus, and the DMA channels that all its devices share.
struct spi_block_t {
    tx_semaphore lock;           // held from the selection of a device to its end
    bool need_to_configure_bus;  // settings have changed since the registers were written
    std::uint32_t last_slave_to_change_bus_config;
    cdma_handle_t cdma_rx_handle;  // null while no device has DMA enabled
    cdma_handle_t cdma_tx_handle;
    tx_event_flags cdma_flags;  // which directions are done
};

struct spi_handle_t {
    std::uint32_t cookie;
    const spi_device_info_t *device_info;
    spi_block_t *block;
    bool is_open;
    bool transfer_active;  // the device is selected
    bool loopback;         // what is sent comes back, whatever the device does
    spi_bus_config_t bus_config;
    std::uint32_t bus_divisor;
    std::uint32_t actual_khz;
    spi_callback_t dma_callback;
    void *dma_argument;
};

constexpr std::uint32_t spi_no_data = 0xFFFFFFFF;  // what a transfer sends when it has no data

// Empty before spi_init().
std::span<spi_handle_t> spi_devices();

// A bit for each block: its transmit FIFO has room again.
extern tx_event_flags spi_flags;

std::uint32_t spi_read(const spi_handle_t *my_handle, spi_register offset);
void spi_write(const spi_handle_t *my_handle, spi_register offset, std::uint32_t value);
void spi_write_bits(const spi_handle_t *my_handle, spi_register offset, std::uint32_t mask,
                    std::uint32_t value);

// The bytes of memory that a frame takes: 1 or 2.
std::uint32_t spi_word_size(const spi_handle_t *my_handle);

// Checks the handle of a selected device, waits for the bus, configures it for this device, and
// enables these interrupts, bits of IMR.
void spi_begin_transfer(spi_handle_t *my_handle, std::uint32_t interrupts);
// Disables the interrupt. All that was received must have been read.
void spi_end_transfer(spi_handle_t *my_handle);

// Registers the command "spi".
void spi_cmd_init();

// --- the tests that it runs. They skip a device that is open.

enum spi_failure : int;  // see spi_selftest.h

spi_failure spi_test_suite(bool with_dma);
spi_failure spi_unit_test_dma();
// `half` of the display is 1 or 2.
spi_failure spi_panel_test_frame(unsigned half);
spi_failure spi_panel_test_clear(unsigned half);
spi_failure spi_panel_test_key();
