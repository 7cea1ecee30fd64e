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

// Takes a whole element for requests to networks. Returns 0, or -1 when there is no room.
//
//     element              goes into               and
//     WPA, RSN             association requests    replaces the last of both, ends a WPS session
//     WAPI                 association requests    replaces the last WAPI
//     WPS, in no session   probe requests          replaces the last WPS there
//     any other            the next association    is added to those there
//     empty                -                       removes WPA, RSN and others, ends a WPS session
int wlan_set_assoc_elem(dlan_priv_rec &priv, byte_span element);
// Stores the element WPA or RSN, or removes it with an empty one; all others stay. Returns 0, or -1
// for one that is too long.
int wlan_store_wpa_elem(dlan_priv_rec &priv, byte_span element);
// WLAN_REQ_CUSTOM_IE: elements that the module adds to other frames. For both interfaces. Returns a
// dlan_status.
int wlan_misc_ioctl_custom_ie_list(dlan_priv_rec &priv, dlan_request_rec &request);
// Forgets this interface's custom elements, which the module has forgotten too.
void wlan_custom_elements_reset(const dlan_priv_rec &priv);

// --- sleep

// The body of WLAN_CMD_HOST_SLEEP that says that the printer sleeps now.
void wlan_write_sleep_start(byte_writer &body);
