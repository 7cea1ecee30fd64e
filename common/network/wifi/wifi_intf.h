// wifi_intf.h: what the link layer and the interface manager need of the Wi-Fi layer.
#pragma once

#include <cstdint>

#include "common/base/memory/memory.h"
#include "common/network/wifi/interface/wifi_driver.h"

struct net_link_api_funcs_t;

// The drivers of the links "WLAN" and "uap" (see net_link_driver.h).
int net_wlan_sta_link_init(net_link_api_funcs_t *api_funcs);
int net_wlan_uap_link_init(net_link_api_funcs_t *api_funcs);

wifi_sta_state_t wifi_intf_get_sta_status();
bool wlan_sta_is_connected();
int wifi_intf_get_uap_client_count();

// The station's interface has its IPv4 address.
void wifi_intf_sta_ip_ready();
void wifi_intf_set_user_wifi_off(bool off);
// Returns when no Wi-Fi Protected Setup is running.
void wifi_intf_wait_for_wps_end();

// Sends a whole frame from the station.
int wifi_intf_sendRaw(int raw_slot, mem_owner<std::uint8_t> frame, int length);

// Powers the module down and suspends its USB port, before the printer goes off.
int wifi_intf_shutdown();
