// spi_config.h: the SPI masters and the devices on their buses.
#pragma once

#include <cstdint>

struct spi_device_info_t {
    std::uint32_t block;
    std::uint32_t slave;  // the block's chip-select line
    unsigned interrupt;
    std::uint32_t fifo_depth;  // in frames
    std::uint32_t base;
    struct gpio_pin_t *chip_select;  // null: the block's own line
    std::uint32_t receive_dma_id;    // the block's numbers as a peripheral of the DMA controller
    std::uint32_t transmit_dma_id;
    bool test_only;  // the command "spi" shows it; nothing else reads it
};

struct spi_platform_config_t {
    std::uint32_t number_of_devices;
    const spi_device_info_t *devices;
    std::uint32_t number_of_hw_blocks;
    const std::uint32_t *list_of_number_of_devices_per_block;
};

// Gives the SPI masters of the board, and their devices. Returns 0.
int dw_apb_ssi_v3_10a_config(const spi_platform_config_t **config);
