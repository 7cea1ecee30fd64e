// panel_wifi.h: what the panel does with Wi-Fi.
#pragma once

#include <cstdint>

enum panel_wifi_link : std::uint8_t {
    Link_Down,
    Link_Connected,
    Link_Connecting,
    Link_Error,
    Link_Device_Connecting,
};
panel_wifi_link panel_wifi_get_link();
bool panel_wifi_wps_runs();
// Whether WPS is to use a PIN, whose session the menu starts itself.
bool panel_wifi_uses_pin();

// These wait.
void panel_wifi_stop();
void panel_wifi_stop_wps();
void panel_wifi_connect();  // to the network that is stored
void panel_wifi_begin_wps();
void panel_wifi_open_access_point();
