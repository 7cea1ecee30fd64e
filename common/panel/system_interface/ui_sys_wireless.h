// ui_sys_wireless.h: Wi-Fi, as far as the panel shows and changes it.
//
// Settings take effect two seconds after the last change. The others, and scans, are in
// common/network/wifi/settings/wifi_settings.h and configuration/wifi_config.h.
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

bool ui_sys_wireless_get_wifi_direct_enabled();
void ui_sys_wireless_set_wifi_direct_enabled(bool enabled);

// The settings of all interfaces, and of the radio.
void ui_sys_wireless_restore_defaults();

// --- Wi-Fi Protected Setup

// The next pairing uses a PIN.
bool ui_sys_wireless_get_wps_pin_enabled();
void ui_sys_wireless_set_wps_pin_enabled(bool enabled);

// The PIN has eight digits, the last of which checks the others.
void ui_sys_wireless_station_start_wps(const char *pin);
// By push button.
void ui_sys_wireless_station_refresh_wps();
// Waits a moment until it has stopped.
void ui_sys_wireless_station_stop_WPS();
void ui_sys_wireless_microap_start_wps();

void ui_sys_wireless_init();
