// bootspi_chip.h: the chips on the boot flash's controller, and the commands that they know. Only
// the driver's own sources use it.
#pragma once

#include <cstdint>
#include <span>

#include "common/base/debug/logger.h"
#include "common/devices/config/storage_config.h"

struct bspi_chip_t {
    std::uint32_t BlockSize;  // what one erase clears
    std::uint32_t window_base;
    std::uint32_t page_size;
    std::uint32_t BlockCount;
};

constexpr unsigned bspi_submodule = 13;
constexpr logger_log_id_t bspi_log_id = logger_id(LOG_DEVICES, bspi_submodule);

// Empty before InitBootSpiAPI().
std::span<bspi_chip_t> bspi_chips();

// Sets the controller for the commands below, and leaves it idle.
void bspi_controller_init(const bootspi_config_t &config);

// `chip` is an index of bspi_chips(). Each function waits until the chip has done it, and halts the
// firmware when it never does. Changes need an unprotected chip, and a write stays within one page.
void bspi_read_identification(std::uint32_t chip, std::span<std::uint8_t> bytes);
void bspi_read_bytes(std::uint32_t chip, std::uint32_t address, std::span<std::uint8_t> bytes);
void bspi_protect(std::uint32_t chip, bool on);
void bspi_write_page(std::uint32_t chip, std::uint32_t address,
                     std::span<const std::uint8_t> bytes);
void bspi_erase_block(std::uint32_t chip, std::uint32_t address);
void bspi_erase_chip(std::uint32_t chip);

// Asks the chip with that index for its geometry, which overrides the board's defaults in `chip`.
void bspi_identify(std::uint32_t index, bspi_chip_t &chip);

// Registers the command "bspi".
void bspi_cmd_init();
