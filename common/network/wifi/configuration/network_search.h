// network_search.h: finds the station's network before it is joined.
#pragma once

// Looks for the network in a scan of all, and then by its name, since it may be hidden; all of that
// twice at most, and for either spelling of the name (settings/network_names.h). Stores the name
// and the security that it has, as wifi_intf_set_found_network() allows. Returns whether it was
// found.
bool wifi_search_ap_before_connect(const char *ssid);

// Names the ad hoc network that the station is to open, if it has no name yet.
void wirelessEnsureValidStaSSID();
