// storage_config.h: the board's boot flash and EEPROM. The two getters return 0.
#pragma once

#include <cstdint>

struct bootspi_config_t {
    std::uint32_t base;
    std::uint32_t window_base;  // where the flash can be read as memory
    std::uint8_t number_of_chips;
    std::uint8_t first_chip_select;  // the first chip's line; the others follow
    std::uint32_t block_size;
    std::uint32_t total_size;
    std::uint32_t page_size;
    std::uint32_t idle_control;  // words for the controller's control register
    std::uint32_t active_control;
};
// Computes the control words from the bus clock.
int bootspi_config(bootspi_config_t *config);

struct eeprom_config_t {
    std::uint32_t address_size;  // of a memory address, in bytes
    std::uint32_t page_size;
    std::uint32_t total_size;
    std::uint32_t device_address;  // with the read/write bit
};
int eeprom_config(const eeprom_config_t **config);

// The name of a memory_device_id_t for log lines, such as "MEM_SPI0", or "MEM_DEVICE_NOT_FOUND".
const char *memdev_name(unsigned index);
