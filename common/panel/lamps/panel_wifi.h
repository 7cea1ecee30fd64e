// panel_wifi.h: what the panel does with Wi-Fi.
#pragma once

#include "common/network/wifi/interface/wifi_events.h"

// The station's link, or one value more while a device joins the printer's own network.
using panel_wifi_link = wifi_link_status_t;
constexpr panel_wifi_link Link_Device_Connecting{4};
panel_wifi_link panel_wifi_get_link();
// The station has no network, and won't have one soon: at most it tries a refused passphrase again.
bool panel_wifi_rests();
bool panel_wifi_wps_runs();
// It has ended, and the printer knows no new network.
bool panel_wifi_wps_failed();

// These wait.
void panel_wifi_stop();
void panel_wifi_stop_wps();
void panel_wifi_begin_wps();
void panel_wifi_open_access_point();
