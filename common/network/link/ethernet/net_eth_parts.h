// net_eth_parts.h: what the sources of the Ethernet link share.
#pragma once

#include "common/network/link/ethernet/net_eth.h"
#include "common/network/link/net_link_driver.h"

// Passes an event to the link layer.
void net_eth_report(net_link_event_t event);
// Takes back the buffers of the frames that have left.
void net_eth_reclaim();

// Steps of net_eth_init(): the stored settings, the power driver, the debug commands.
void net_eth_vars_init();
void net_eth_power_init();
void net_eth_register_dbg_cmds();
