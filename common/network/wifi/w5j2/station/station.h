// station.h: the station interface of the W5J2, for the other folders of its driver. What the main
// loop and the start-up need stands in ../commands/operations.h.
#pragma once

#include "common/network/wifi/w5j2/commands/commands.h"
#include "common/network/wifi/w5j2/station/bss_table.h"

// What the scans have found since the table was last emptied, and when the last one ended: in
// seconds since the printer's start, or 0.
const wlan_bss_table &wlan_scan_table();
std::uint32_t wlan_last_scan_seconds();

// --- elements

// Takes a whole element for the next association request. WPA and RSN replace each other, and end a
// session of Wi-Fi Protected Setup; WAPI replaces the last WAPI; others are added. One of Wi-Fi
// Protected Setup goes into probe requests instead, while no session is on. An empty element ends
// the session and removes all, but WAPI and what goes into probe requests. Returns 0, or -1 when
// there is no room.
int wlan_set_assoc_elem(dlan_priv_rec &priv, byte_span element);
// Stores the element WPA or RSN, or removes it with an empty one; all others stay. Returns 0, or -1
// for one that is too long.
int wlan_store_wpa_elem(dlan_priv_rec &priv, byte_span element);
// WLAN_REQ_CUSTOM_IE: elements that the module adds to other frames. For both interfaces. Returns a
// dlan_status.
int wlan_misc_ioctl_custom_ie_list(dlan_priv_rec &priv, dlan_request_rec &request);
// Forgets those of this interface, as the module has.
void wlan_custom_elements_reset(const dlan_priv_rec &priv);
