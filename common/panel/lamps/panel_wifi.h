// panel_wifi.h: what the panel does with Wi-Fi.
#pragma once

#include "common/network/wifi/interface/wifi_events.h"

// The station's link, or Link_Device_Connecting.
wifi_link_status_t panel_wifi_get_link();
// The station has no network, and won't have one soon: at most it tries a refused passphrase again.
bool panel_wifi_rests();
// Wi-Fi Protected Setup, of the station or for a guest.
bool panel_wifi_wps_runs();
// It has ended without success.
bool panel_wifi_wps_failed();

// Switches the station off.
void panel_wifi_stop();
// Waits a moment until Wi-Fi Protected Setup has stopped.
void panel_wifi_stop_wps();
// Begins Wi-Fi Protected Setup by push button, and switches Wi-Fi on if need be.
void panel_wifi_begin_wps();
// Switches on Wi-Fi and the printer's own network.
void panel_wifi_open_access_point();
