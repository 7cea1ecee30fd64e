// station.h: the printer as a guest in a Wi-Fi network.
//
//     off ─ arvowifi_start_sta() ─ idle ─ wifi_ConnectAP_vif() ─ scanning ─ joined ─ associated
//                                            └── each failure: again after some seconds ──┘
//
// All but the first group run in the event thread.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// The link (../data/data.h) between the station and its access point.
constexpr unsigned arvo_station_link = 0;

// --- any thread but the event thread

// Looks for the network until it is there, joins it, and comes back to it. Returns 0 when it has
// begun, -1 for a name that is too long or when the module has gone, and -2 for a key that is too
// long.
int wifi_ConnectAP_vif(arvowifi_vif &vif, byte_span ssid, byte_span key, arvo_security_mode mode);

enum arvo_scan_error : int {
    ARVO_SCAN_DOWN = -2,     // the interface isn't a station, or the module has gone
    ARVO_SCAN_BUSY = -5,     // another scan is running, or the radio test
    ARVO_SCAN_JOINING = -6,  // the printer is joining a network
};
// Begins a scan that a user wants: for one name, or with an empty one for all networks. Returns 0,
// an arvo_scan_error, or an error of the module.
int arvowifi_scan_process(arvowifi_vif &vif, byte_span ssid);
bool arvowifi_scan_is_running();
void arvo_wait_for_scan();

struct arvo_scan_result {
    std::uint8_t ssid[wifi_max_ssid], ssid_len;
    wifi_address bssid;
    std::uint8_t channel;
    std::int8_t signal;
    arvo_security_mode security;  // never ARVO_MODE_WEP_SHARED, which isn't heard
    bool wps, wps_button;
};
// The networks that the last scan has found: the nearest ones, each name once.
const std::vector<arvo_scan_result> &arvo_scan_results();

// --- event thread

void arvowifi_start_sta(arvowifi_vif &vif);
void arvowifi_stop_sta(arvowifi_vif &vif);

// Begins to look for the wanted network, or for a registrar that waits, and joins it. Returns 0, or
// an error when it can't begin now: then it is tried again.
int arvowifi_sta_scan(arvowifi_vif &vif);
// Scans again after `vif.scan_retry_interval`.
void arvowifi_sta_scan_later(arvowifi_vif &vif);
// The module has scanned. `loads` says how busy each channel is, or is empty.
void arvowifi_scan_complete(byte_span loads);

// An attempt has failed, or the connection was lost: the next scan is due later.
void arvowifi_sta_connect_fail(arvowifi_vif &vif);
// Leaves the network that the module has joined: says goodbye unless the supplicant has, removes
// the keys and resets the module.
void arvowifi_sta_deauth(arvowifi_vif &vif);
// Says goodbye to the network and leaves it, for good.
void arvowifi_sta_leave(arvowifi_vif &vif);

// Sends WIFI_AUTH with its arvo_auth_transaction, or WIFI_ASSOC_REQUEST.
void arvowifi_tx_sta_mgmtframe(arvowifi_vif &vif, wifi_frame_kind kind, unsigned transaction = 0);
// A management frame that the module has heard, also in a scan. `signal` is in dBm.
void arvowifi_rx_sta_mgmtframe(arvowifi_vif &vif, byte_span frame, std::int8_t signal);

// The access point has moved, or announces it.
void arvowifi_process_chanswitch(arvowifi_vif &vif, const wifi_elements &elements);
