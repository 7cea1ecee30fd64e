// memory_device.h: what the drivers of the non-volatile memories have in common.
#pragma once

#include <cstdint>

// See memdev_name() (storage_config.h) for their names.
enum memory_device_id_t : std::uint32_t {
    MEM_I2C = 0,
    MEM_SPI0 = 2,
    MEM_SPI4 = 6,
};

struct memory_device_report_t {
    std::uint32_t page_size;   // what the chip writes at once
    std::uint32_t block_size;  // what one erase clears
    std::uint32_t number_of_blocks;
    std::uint32_t reserved;  // 0
};
