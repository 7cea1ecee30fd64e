// network_search.h: finds the station's network before it is joined.
#pragma once

// Looks for the network in a scan of all, and then by its name, since it may be hidden; all of that
// twice at most. Stores the name and the security that it has. Returns whether it was found.
bool wifi_search_ap_before_connect(const char *ssid);

// Names a station that opens an ad hoc network, where it has no name yet.
void wirelessEnsureValidStaSSID();
