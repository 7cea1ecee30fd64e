// ui_sys_wireless.h: Wi-Fi, as far as the panel shows and changes it.
//
// Settings take effect some two seconds after the last change. Further settings, and the search for
// networks, are in common/network/wifi/settings/wifi_settings.h and configuration/wifi_config.h.
#pragma once

#include <cstdint>
#include <string>

#include "common/network/wifi/interface/wifi_events.h"

bool ui_sys_wireless_station_get_enabled();
void ui_sys_wireless_station_set_enabled(bool enabled);
std::string ui_sys_wireless_station_get_ssid();
std::uint8_t ui_sys_wireless_station_get_channel();
void ui_sys_wireless_station_get_mac(std::uint8_t (&address)[6]);
wifi_link_status_t ui_sys_wireless_station_get_link_status();
bool ui_sys_wireless_station_has_bad_passphrase();  // or WEP key

bool ui_sys_wireless_microap_get_enabled();
void ui_sys_wireless_microap_set_enabled(bool enabled);

// Nothing acts on this setting, but changing it tells the station's observers that the station is
// on or off.
bool ui_sys_wireless_get_wifi_direct_enabled();
void ui_sys_wireless_set_wifi_direct_enabled(bool enabled);

// Brings the settings of all Wi-Fi interfaces and of the radio back to their defaults.
void ui_sys_wireless_restore_defaults();

// --- Wi-Fi Protected Setup

// As with the setting for Wi-Fi Direct, changing this one tells the station's observers that it is
// on or off. The calls below decide between PIN and push button.
bool ui_sys_wireless_get_wps_pin_enabled();
void ui_sys_wireless_set_wps_pin_enabled(bool enabled);

// Joins a network with a PIN of eight digits, the last of which checks the others.
void ui_sys_wireless_station_start_wps(const char *pin);
// Joins a network by push button.
void ui_sys_wireless_station_refresh_wps();
// Stops either way of joining, and waits a moment until it has stopped.
void ui_sys_wireless_station_stop_WPS();
// Lets a guest join the printer's own network by push button.
void ui_sys_wireless_microap_start_wps();

void ui_sys_wireless_init();
