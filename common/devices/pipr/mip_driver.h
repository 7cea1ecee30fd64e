// mip_driver.h: what the sources of the MIP's driver share.
#pragma once

#include <cstdint>

#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/pipr_driver.h"

constexpr std::uint32_t mip_toner_table = mip_base + 0x068;
constexpr unsigned mip_toner_words = 32;
constexpr std::uint32_t mip_line_entries = 5120;
constexpr std::uint32_t mip_state_registers = 38;

// The block's state between two strips of a plane.
struct mip_save_restore_data {
    bool is_first_strip;
    std::uint32_t toner;  // of the strips so far, in fifteenths of a full dot
    std::uint32_t config;
    std::uint32_t entry_count;  // of the line buffer: how many are in use
    std::uint32_t line_buffer[mip_line_entries][3];
    std::uint32_t registers[mip_state_registers];
};

// --- mip_registers.cpp

void mip_set_config_registers(const mip_cfg_t &cfg);
// Programs the registers, and loads and checks the tie table.
void mip_apply_config(const mip_cfg_t &cfg);
void mip_load_lut(const std::uint32_t *lut);
// Switches the bypass on and off, and then back to what it was. Why the block needs that between
// strips isn't known.
void mip_pulse_bypass();
void mip_save_register_state(mip_save_restore_data &data);
void mip_restore_register_state(const mip_save_restore_data &data);

// --- mip_settings.cpp

void mip_settings_init();
// Patches the configuration's tie table for its paper.
void mip_apply_tecm(const mip_cfg_t &cfg);

// --- mip_toner.cpp

// Fills the slot's table with the value, and programs it.
void mip_toner_fill_slot(std::uint16_t value, std::uint8_t slot);
// Gives the slot the board's values, which mip_toner_restore_slot() programs.
void mip_toner_init_slot(std::uint8_t slot);
void mip_toner_restore_slot(std::uint8_t slot);
