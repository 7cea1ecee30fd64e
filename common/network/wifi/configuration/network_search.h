// network_search.h: finds the station's network before it is joined.
#pragma once

#include <string>

// Scans up to twice, and stores the name and the security that the network has. Returns whether it
// was found.
bool wifi_search_ap_before_connect(const char *ssid);

// Names a station that opens an ad hoc network, where it has no name yet.
void wirelessEnsureValidStaSSID();

// The name in UTF-8, to be shown. Chinese access points may have it in GBK.
std::string wifi_ssid_convert_charset(std::string ssid);
// The name as the other of these two character sets spells it.
std::string wifi_ssid_convert_for_match(std::string ssid);
