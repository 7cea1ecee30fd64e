// gpio_banks.h: the driver's records and the registers of a bank. Only the driver's own sources use
// them.
#pragma once

#include <cstdint>
#include <span>

#include "common/devices/config/gpio_config.h"
#include "common/devices/gpio/gpio.h"

enum gpio_register : std::uint32_t {
    DataIn = 0x00,
    Dir = 0x08,  // 1: output
    IntEn = 0x10,
    IntClr = 0x14,
    IntStatus = 0x18,
    OutSet = 0x20,
    OutClr = 0x24,
    DirSet = 0x28,
    DirClr = 0x2C,
    PinCfg = 0x80,  // one word a pin
};

constexpr std::uint32_t GPIO_INTERNAL_HANDLE_COOKIE = 0x4750494F;  // "GPIO"

struct gpio_bank_t;

struct gpio_pin_t {
    std::uint32_t cookie;
    gpio_bank_t *bank;
    bool is_open;
    std::uint32_t cfg_reg;  // its PinCfg's address
    gpio_logic_setting_t logic_setting;
    std::uint8_t number;
    gpio_callback_t isr_callback;
    void *user_data;
};

struct gpio_bank_t {
    const gpio_bank_config_t *config;
    gpio_pin_t *pin_list;
    std::uint32_t edge_pins;  // those that interrupt on an edge
    // The bank's registers while the power is down: all up to the last PinCfg, and two words whose
    // meaning isn't known.
    std::uint32_t saved_cfg[66];
};

// Empty before gpio_init().
std::span<gpio_bank_t> gpio_banks();
// By its gpio_bank_id_t. Returns null when there is no such bank.
gpio_bank_t *gpio_find_bank(std::uint32_t id);

std::uint32_t gpio_read_register(const gpio_bank_t &bank, gpio_register offset);
void gpio_write_register(const gpio_bank_t &bank, gpio_register offset, std::uint32_t value);

// Registers the command "gpio".
void gpio_cmd_init();
// Registers the power driver "gpio".
void gpio_pwr_init();
