// network_search.h: finds the station's network before it is joined.
#pragma once

#include "common/network/wifi/settings/wifi_records.h"

// Scans up to twice, and stores the name and the security that the network has. Returns whether it
// was found.
bool wifi_search_ap_before_connect(const char *ssid);

// Names a station that opens an ad hoc network, where it has no name yet.
void wirelessEnsureValidStaSSID();

// Turns a name in GBK into UTF-8, to be shown.
void wifi_ssid_convert_charset(char (&ssid)[wifi_ssid_field]);
