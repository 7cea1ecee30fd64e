// wifi_intf.h: the Wi-Fi layer, as the rest of the printer sees it. Without a module all of it
// works and nothing is ever connected.
//
// The settings are in settings/wifi_settings.h, the events in interface/wifi_events.h.
#pragma once

#include <cstdint>

#include "common/base/memory/memory.h"
#include "common/network/wifi/interface/wifi_driver.h"

struct net_link_api_funcs_t;

// The drivers of the links "WLAN" and "uap" (see net_link_driver.h). They return 0. The first also
// starts the layer, with wifi_intf_init().
int net_wlan_sta_link_init(net_link_api_funcs_t *api_funcs);
int net_wlan_uap_link_init(net_link_api_funcs_t *api_funcs);
void wifi_intf_init();
// The printer has another address in its own network.
void wifi_intf_uap_addresses_changed();

// --- the station

wifi_sta_state_t wifi_intf_get_sta_status();
// Data may pass.
bool wlan_sta_is_connected();
// The signal, and the access point's address. Return 0, or -1 without a connection.
int wifi_get_sta_rssi(std::int32_t *dbm);
int wifi_get_connected_bssid(std::uint8_t *six_bytes);
std::uint8_t wifi_rssi_to_bars(std::int32_t dbm);  // 1 to 5
// Without a connection: 0, or the lowest rate that the W5J2 has.
std::uint32_t wifi_intf_get_link_speed_kbps();

// The station's interface has its IPv4 address.
void wifi_intf_sta_ip_ready();
// Marks that the user has switched the station off. Traffic that still comes then doesn't make its
// state WLAN_CONNECTED, but clears the mark.
void wifi_intf_set_user_wifi_off(bool off);
bool wifi_intf_get_user_wifi_off();

// --- the printer's own network

int wifi_intf_get_uap_client_count();

// --- Wi-Fi Protected Setup

bool wifi_intf_is_wps_running();
// Whether the station registers at another network, and not a guest at the printer's own. The
// station's connections then serve only that.
bool wifi_intf_is_station_in_wps();
// `vif` is the interface that begins or ends it.
void wifi_intf_set_wps_running(std::uint8_t vif, bool running);
// Stops it, and waits a moment until it has stopped.
void wifi_intf_stop_wps();

// --- frames

// Sends a whole frame from the station. Returns `length`, also when the queue is full and the frame
// is lost. `raw_slot` is ignored.
int wifi_intf_sendRaw(int raw_slot, mem_owner<std::uint8_t> frame, int length);

// Powers the module down and suspends its USB port, before the printer goes off. The interfaces are
// as before after the next start. Returns 0, or -1 when the port isn't suspended.
int wifi_intf_shutdown();
