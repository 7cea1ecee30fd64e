// net_eth.h: the link "ethernet". It joins the MAC's driver to the TCP/IP stack and the raw
// sockets, watches the cable, and follows the power manager.
//
// Any thread may call, also on a machine without Ethernet: that has no link and counts nothing.
#pragma once

#include <cstdint>

#include "common/base/memory/memory.h"
#include "common/devices/ethernet/eth_mac.h"

// What the calls return, where nothing else is said.
constexpr int NET_ETH_OK = 0;
constexpr int NET_ETH_FAIL = -1;

// Starts the driver, for the product's table of links. Gives a machine without a MAC address one.
int net_eth_init(struct net_link_api_funcs_t *api_funcs);
// The product defines the first three bytes of such an address.
extern const std::array<std::uint8_t, 3> net_eth_vendor_prefix;

// The stored setting of speed and duplex. A change takes the link down for a moment. An invalid
// option is refused with NET_ETH_FAIL.
int net_eth_get_var_speed(eth_link_option *option);
int net_eth_set_var_speed(eth_link_option option);
// What the link runs at, or ETH_LINK_DOWN.
int net_eth_get_link_speed(eth_link_option *option);

// What has been counted since the start. Either pointer may be null.
int net_eth_get_stats(eth_mac_rx_stats *rx_stats, eth_mac_tx_stats *tx_stats);

// Sends a whole frame without its CRC, bypassing the stack. The memory is freed in any case.
int net_eth_send_raw(mem_owner<std::uint8_t> frame, int length);

// Stops the MAC, before the printer goes off.
void net_eth_close_all();

// Takes the MAC and the PHY to a pwr_mgr_level_t, for the reason that the pwr_mgr_command_t gives.
// Returns pwr_mgr_accepted, or pwr_mgr_refused when the MAC refuses to sleep or there is no PHY.
int net_eth_power_save(std::uint8_t level, std::uint8_t command);
