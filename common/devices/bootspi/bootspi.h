// bootspi.h: the serial flash that holds boot code, firmware and settings.
//
// Bytes must be erased, block by block, before they are written; writing turns ones to zeros. Any
// thread may call; operations wait for each other. A chip that stays busy halts the firmware.
//
// Unless stated otherwise, functions return 0, or -1 after a failure.
#pragma once

#include <cstdint>

#include "common/devices/config/memory_device.h"

struct bspi_handle_t {
    memory_device_id_t device;
    std::uint32_t chip;         // its index
    std::uint32_t window_base;  // where the chip can be read as memory
    std::uint32_t BlockSize;
    std::uint32_t BlockCount;
};

// Probes the chips, and registers "bspi". Returns 0 or the kernel's error.
int InitBootSpiAPI();

// MEM_SPI0 to MEM_SPI4 stand for the chips; other devices halt the firmware. Returns -1 when there
// is no such chip, or memory is short.
int bspi_open(memory_device_id_t device, bspi_handle_t **handle);
// Frees the handle.
int bspi_close(bspi_handle_t *spi);
int bspi_report(const bspi_handle_t *spi, memory_device_report_t *devConfig);

// Return the number of bytes, or -1. A range that isn't within the chip halts the firmware.
int bspi_read(const bspi_handle_t *spi, void *Dest, std::uint64_t Address, std::uint32_t Length);
int bspi_write(const bspi_handle_t *spi, const void *Src, std::uint64_t Address,
               std::uint32_t Length);

// An erase leaves the chip unprotected until the next bspi_write() has ended.
int bspi_erase_sector(const bspi_handle_t *spi, std::uint32_t block);
int bspi_erase_all(const bspi_handle_t *spi);

// Return 0 when the block is erased, or the chip holds these words; else -1.
int bspi_blank_check(const bspi_handle_t *spi, std::uint32_t block);
int bspi_verify(const bspi_handle_t *spi, const std::uint32_t *expected, std::uint64_t Address,
                std::uint32_t word_count);
