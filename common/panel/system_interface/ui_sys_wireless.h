// ui_sys_wireless.h: Wi-Fi, for the panel: the settings of the station and of the printer's own
// network (`microap`), Wi-Fi Protected Setup, and scans.
//
// Settings take effect two seconds after the last change. See wifi_settings.h for their values.
#pragma once

#include <cstdint>
#include <string>

#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_records.h"

// --- the station and the printer's own network have the same settings

#define WIFI_SETTINGS(vif)                                                                         \
    bool ui_sys_wireless_##vif##_get_enabled();                                                    \
    void ui_sys_wireless_##vif##_set_enabled(bool enabled);                                        \
    std::string ui_sys_wireless_##vif##_get_ssid();                                                \
    void ui_sys_wireless_##vif##_set_ssid(const char *ssid);                                       \
    std::uint8_t ui_sys_wireless_##vif##_get_sec_mode();                                           \
    void ui_sys_wireless_##vif##_set_sec_mode(std::uint8_t mode);                                  \
    std::uint8_t ui_sys_wireless_##vif##_get_wep_auth_mode();                                      \
    void ui_sys_wireless_##vif##_set_wep_auth_mode(std::uint8_t mode);                             \
    std::string ui_sys_wireless_##vif##_get_wep_key(std::uint8_t index);                           \
    void ui_sys_wireless_##vif##_set_wep_key(std::uint8_t index, const char *key);                 \
    std::uint8_t ui_sys_wireless_##vif##_get_wep_cur_key();                                        \
    void ui_sys_wireless_##vif##_set_wep_cur_key(std::uint8_t index);                              \
    std::string ui_sys_wireless_##vif##_get_wpa_passphrase();                                      \
    void ui_sys_wireless_##vif##_set_wpa_passphrase(const char *passphrase);                       \
    bool ui_sys_wireless_##vif##_restore_defaults();
WIFI_SETTINGS(station)
WIFI_SETTINGS(microap)
#undef WIFI_SETTINGS

std::uint8_t ui_sys_wireless_station_get_channel();
std::uint8_t ui_sys_wireless_station_get_comm_mode();
void ui_sys_wireless_station_set_comm_mode(std::uint8_t mode);
std::string ui_sys_wireless_microap_get_ssid_prefix();
std::uint8_t ui_sys_wireless_microap_get_enc_mode();
void ui_sys_wireless_microap_set_enc_mode(std::uint8_t mode);

bool ui_sys_wireless_get_wifi_direct_enabled();
void ui_sys_wireless_set_wifi_direct_enabled(bool enabled);
// The next pairing uses a PIN.
bool ui_sys_wireless_get_wps_pin_enabled();
void ui_sys_wireless_set_wps_pin_enabled(bool enabled);

void ui_sys_wireless_restore_defaults();
// 16 letters and digits.
std::string ui_sys_wireless_generate_passphrase();

// --- the connection

wifi_link_status_t ui_sys_wireless_station_get_link_status();
void ui_sys_wireless_station_get_mac(std::uint8_t (&address)[6]);

// --- Wi-Fi Protected Setup

// The PIN has eight digits, the last of which checks the others.
void ui_sys_wireless_station_start_wps(const char *pin);
// By push button.
void ui_sys_wireless_station_refresh_wps();
// Waits a moment until it has stopped.
void ui_sys_wireless_station_stop_WPS();
void ui_sys_wireless_microap_start_wps();

// --- networks around. With a name, which may be null, the scan asks for that network.

void ui_sys_wireless_start_scan(const char *ssid);
bool ui_sys_wireless_scan_busy();
void ui_sys_wireless_scan_sleep();  // for a caller that waits for its end
void ui_sys_wireless_get_scan_info(scan_info *found);

void ui_sys_wireless_init();
