// power_config.h: the board's rules for saving power, which the product defines.
#pragma once

#include <array>
#include <cstdint>

// The parts of the printer that the rules tell apart.
enum power_domain : std::uint8_t {
    power_domain_usb_device = 1,
    power_domain_ethernet = 2,
    power_domain_wifi = 3,
    power_domain_panel = 5,
    power_domain_asic = 7,
    power_domains = 8,
};

// For each domain a pwr_mgr_level_t, or one of these.
enum power_mode : std::uint8_t {
    power_mode_any = 4,  // no preference
    // No deeper than that level.
    power_mode_up_to_off = 0xF0,
    power_mode_up_to_lowest = 0xF1,
    power_mode_up_to_reduced = 0xF2,
};
using power_mode_vector = std::array<std::uint8_t, power_domains>;

struct power_wake_rule {
    power_mode_vector allowed;  // when the event may wake the printer
    power_mode_vector ignored;  // when it may not
};

// The modes that apply are merged in this order: a later level replaces an earlier one.
struct power_config_t {
    std::uint32_t version;
    std::uint32_t wake_type;  // the pwr_wake_type_t after the start
    power_mode_vector base;
    power_wake_rule usb, ethernet, wifi;
    power_wake_rule spare;  // not used
    power_wake_rule panel;
    power_mode_vector wake_type_other, wake_type_reduced, wake_type_all, wake_type_chosen;
    power_mode_vector engine_off;    // not used
    power_mode_vector asic_reduced;  // applies in addition while the core goes on
};

// Gives the rules. Returns 0.
int power_config(const power_config_t **power_config);
// Sets the modes of the drivers that follow the ASIC.
void power_config_driver_modes(const power_mode_vector &vector);
