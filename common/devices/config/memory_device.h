// memory_device.h: what the drivers of the non-volatile memories have in common.
#pragma once

#include <cstdint>

// This board has MEM_I2C, the EEPROM, and MEM_SPI0, the boot flash.
enum memory_device_id_t : std::uint32_t {
    MEM_I2C,
    MEM_RTC,
    MEM_SPI0,
    MEM_SPI1,
    MEM_SPI2,
    MEM_SPI3,
    MEM_SPI4,
    MEM_NAND0,
    MEM_NAND1,
};

struct memory_device_report_t {
    std::uint32_t page_size;   // what the chip writes at once
    std::uint32_t block_size;  // what one erase clears
    std::uint32_t number_of_blocks;
    std::uint32_t reserved;  // 0
};
