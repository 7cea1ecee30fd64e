// ethernet_config.h: the Ethernet MAC and its PHY. All functions return 0.
#pragma once

#include <cstdint>

// Each hook returns 0.
using eth_hook_t = int (*)();

struct eth_mac_hooks_t {
    eth_hook_t platform_init;
    eth_hook_t select_10_mbit;
    eth_hook_t select_100_mbit;
};
struct eth_mac_config_t {
    const eth_mac_hooks_t *func_table;
    std::uint32_t base;
    unsigned interrupt;
};
int eth_mac_config(const eth_mac_config_t **config);

struct eth_phy_hooks_t {
    eth_hook_t platform_init;
};
struct eth_phy_config_t {
    const eth_phy_hooks_t *func_table;
    unsigned interrupt;
    // What each LED shows: a place in the PHY driver's table `output_field_of` (eth_phy_vnd.cpp).
    const std::uint8_t *output_modes;
    std::uint32_t num_outputs;
};
int eth_phy_config(const eth_phy_config_t **config);

// Wakes the PHY up and resets it. Waits for some ticks.
int eth_phy_platform_init();
