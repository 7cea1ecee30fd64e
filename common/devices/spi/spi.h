// spi.h: the SPI masters and the devices on their buses.
//
// A client opens a device, sets it up, selects it, makes one or more transfers, deselects it and
// closes it. From the selection to its end the bus is the client's alone; others wait. Misuse is an
// assertion. A device is named by its block and its chip-select line there, the slave.
#pragma once

#include <cstdint>

struct spi_handle_t;

void spi_init();

// Return 0; opening returns -1 when the device is open already. Before it is closed, its DMA must
// be off.
int spi_open(std::uint32_t block, std::uint32_t slave, spi_handle_t **handle);
int spi_close(spi_handle_t *my_handle);

// The handle of a device, open or not.
void spi_get_handle(std::uint32_t block, std::uint32_t slave, spi_handle_t **handle);

// --- settings

enum spi_clk_ph_t : std::uint8_t { spi_clk_ph_low, spi_clk_ph_high };
enum spi_clk_pol_t : std::uint8_t { spi_clk_pol_low, spi_clk_pol_high };

// The bits of a frame. More than 8 take two bytes of memory.
enum spi_dfs_t : std::uint8_t {
    spi_dfs_04,
    spi_dfs_05,
    spi_dfs_06,
    spi_dfs_07,
    spi_dfs_08,
    spi_dfs_09,
    spi_dfs_10,
    spi_dfs_11,
    spi_dfs_12,
    spi_dfs_13,
    spi_dfs_14,
    spi_dfs_15,
    spi_dfs_16,
};

// Whether the two bytes of a 16-bit frame are swapped.
enum spi_endian_t : std::uint8_t { spi_ab_to_ab, spi_ab_to_ba };

enum spi_dma_option_t : std::uint8_t { spi_dma_option_enabled, spi_dma_option_disabled };

struct spi_bus_config_t {
    // The divisor gives the next lower rate, but none below some 3 kHz.
    std::uint32_t frequency_in_khz;
    spi_clk_ph_t clk_phase;
    spi_clk_pol_t clk_polarity;
    spi_dfs_t data_frame_size;
    spi_endian_t endian;
    spi_dma_option_t dma_option;

    bool operator==(const spi_bus_config_t &) const = default;
};

// The device must be open. These three wait while any device on the bus is selected, so a client
// that has selected its own would wait for ever. The first two return 0.
int spi_set_config(spi_handle_t *my_handle, const spi_bus_config_t *config);
int spi_get_config(spi_handle_t *my_handle, spi_bus_config_t *config);
// Returns the real bit rate in kHz.
std::uint32_t spi_get_frequency(spi_handle_t *my_handle);

// --- transfers

enum spi_cs_state_t : std::uint8_t { spi_cs_state_enabled, spi_cs_state_disabled };

// Selecting waits until the bus is free. Returns 0.
int spi_set_cs(spi_handle_t *my_handle, spi_cs_state_t state);

// Sends `count` bytes, which are whole frames, and receives as many. Without data it sends ones,
// without a buffer it drops what comes. Returns 0.
int spi_transfer_cpu(spi_handle_t *my_handle, std::uint32_t count, const void *data, void *buffer);
int spi_dummy_transfer(spi_handle_t *my_handle);  // one byte, without data and buffer

// The same by DMA, which the device's settings must have enabled. The callback gets a status of 0
// when it is done, in interrupt context. Without a callback the call waits. The buffer must begin
// at a cache line, or the result is -1; the data begins at a multiple of 4.
using spi_callback_t = void (*)(void *argument, int status);
int spi_transfer_dma(spi_handle_t *my_handle, std::uint32_t count, const void *data, void *buffer,
                     spi_callback_t callback, void *argument);

bool spi_rx_empty(const spi_handle_t *my_handle);
bool spi_busy(const spi_handle_t *my_handle);
