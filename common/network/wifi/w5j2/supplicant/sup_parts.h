// sup_parts.h: the state of the supplicant, which its sources share. All in its thread.
#pragma once

#include <memory>

#include "common/network/wifi/keys/refusals.h"
#include "common/network/wifi/keys/station_handshake.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/supplicant/l2_packet.h"

// In the order in which a connection comes about: whoever compares states relies on it.
enum sup_state : std::uint8_t {
    SUP_DISCONNECTED,
    SUP_INACTIVE,
    SUP_SCANNING,
    SUP_ASSOCIATING,
    SUP_ASSOCIATED,
    SUP_4WAY_HANDSHAKE,
    SUP_GROUP_HANDSHAKE,
    SUP_COMPLETED,
};

struct wpa_supplicant {
    explicit wpa_supplicant(const w5j2_supplicant_config &config);

    event_loop loop;
    std::unique_ptr<l2_packet_t> socket;
    std::string ssid;  // of the network that is wanted

    sup_state state = SUP_DISCONNECTED;
    eapol_station handshake;         // its access point is that of the association, or zeros
    std::uint64_t key_requests = 0;  // sent so far
    wifi_address target_bssid{};     // of the access point that is being joined, or zeros
    // The supplicant begins with the results of the last scan, whoever made it, and scans later.
    bool results_were_tried = false;
    bool next_scan_is_broadcast = false;
    wifi_refusals refusals;       // of the access points with this name
    unsigned eapol_received = 0;  // frames since the association

    bool countermeasures_on = false;  // the station stays away, since somebody forges frames
    std::optional<std::uint32_t> last_mic_failure;  // in ticks
};

// The thread is to end, or the module goes. So a scan is given up.
bool sup_is_stopping();

// --- sup_events.cpp

// Also notes in `refusals` how a connection or an attempt has ended.
void sup_set_state(wpa_supplicant &wpa_s, sup_state state);
// Leaves the network, and doesn't look for it again by itself.
void sup_disassociate(wpa_supplicant &wpa_s);

// The module is associated, or no longer.
void sup_on_assoc(wpa_supplicant &wpa_s);
void sup_on_disassoc(wpa_supplicant &wpa_s);
// The module has received a forged frame: see `countermeasures_on`.
void sup_on_mic_failure(wpa_supplicant &wpa_s, bool is_pairwise);
// The elements of the association request, as the module sent them.
void sup_on_assoc_info(wpa_supplicant &wpa_s, byte_span request_ies);
void sup_on_eapol(wpa_supplicant &wpa_s, byte_span eapol);

// --- association.cpp

// Scans after this time, in place of a scan that was asked for before.
void sup_request_scan(wpa_supplicant &wpa_s, unsigned milliseconds);
void sup_cancel_scan(wpa_supplicant &wpa_s);
// Joins the network if it was found, and otherwise asks for the next scan.
void sup_on_scan_results(wpa_supplicant &wpa_s);
// Looks up what the access point says of its ciphers, for message 3.
void sup_refresh_ap_ies(wpa_supplicant &wpa_s);
// After so long without the keys, the association is given up.
constexpr unsigned sup_auth_limit_s = 10;
void sup_request_auth_timeout(wpa_supplicant &wpa_s, unsigned seconds);
void sup_cancel_auth_timeout(wpa_supplicant &wpa_s);

// --- sup_handshake.cpp

void wpa_eapol_key_receive(wpa_supplicant &wpa_s, byte_span eapol);
// Asks the access point for new keys, with `is_error` because of a forged frame.
void wpa_send_key_request(wpa_supplicant &wpa_s, bool is_error, bool is_pairwise);

// --- orvanta.cpp: the driver

// Return 0, or -1 when the module refuses. The broadcast address stands for the group's key.
int wpa_driver_orvanta_associate(byte_span own_ie, const wifi_address &access_point);
int wpa_driver_orvanta_set_key(const wifi_address &address, std::uint8_t key_index, byte_span key);
// Hands the driver's events to the functions above.
void do_wpa_driver_wext_event_wireless(wpa_supplicant &wpa_s, byte_span events);
