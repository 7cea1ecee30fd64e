// ethernet_mac.cpp: releases the MAC from reset, and sets its speed.

#include "common/devices/config/ethernet_config.h"
#include "common/devices/config/hand_out.h"
#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t system_resets = 0xFD000200;
constexpr std::uint32_t mac_in_reset = 1u << 5;
constexpr std::uint32_t mac_wrapper = 0xFC10200C;
constexpr std::uint32_t mac_100_mbit = 1u << 2;

int release_mac()
{
    bus_write_bits(system_resets, mac_in_reset, 0);
    return 0;
}

int select_10_mbit()
{
    bus_write_bits(mac_wrapper, mac_100_mbit, 0);
    return 0;
}

int select_100_mbit()
{
    bus_write_bits(mac_wrapper, mac_100_mbit, mac_100_mbit);
    return 0;
}

}  // namespace

int eth_mac_config(const eth_mac_config_t **config)
{
    static constexpr eth_mac_hooks_t hooks = {release_mac, select_10_mbit, select_100_mbit};
    static constexpr eth_mac_config_t mac = {
        .func_table = &hooks, .base = 0xFC100000, .interrupt = 3};
    return hand_out(&mac, config);
}
