// sup_parts.h: the state of the supplicant, which its sources share. All in its thread.
#pragma once

#include <memory>

#include "common/network/wifi/keys/eapol_key.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/supplicant/l2_packet.h"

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

// What the handshakes agree on, for one association.
struct wpa_state_machine {
    std::optional<eapol_ptk> ptk;  // once a MIC has proved it
    eapol_nonce snonce{};
    bool renew_snonce = true;  // at the next message 1
    bool snonce_sent = false;
    std::optional<std::uint64_t> rx_replay_counter;  // of the last frame with a good MIC
    std::uint64_t request_counter = 0;

    // What the module has. The same key again would count its packets from 0 again.
    std::optional<eapol_ptk> installed_ptk;
    std::optional<eapol_group_key> installed_gtk;
};

struct wpa_supplicant {
    explicit wpa_supplicant(const w5j2_supplicant_config &config);

    event_loop loop;
    std::unique_ptr<l2_packet_t> socket;
    wifi_address own_mac{};

    // The network that is wanted.
    std::string ssid;
    crypto_psk psk;

    sup_state state = SUP_DISCONNECTED;
    wifi_address bssid{};         // of the association, or zeros
    wifi_address target_bssid{};  // with which one is tried
    bool force_reassoc = false;
    bool results_were_tried = false;  // those of the last scan, before the first one of its own
    bool next_scan_is_broadcast = false;
    unsigned bad_key_count = 0;  // disassociations since the last connection
    unsigned eapol_received = 0;

    wifi_security suites;  // chosen; one of each
    std::vector<std::uint8_t> own_ie, ap_wpa_ie, ap_rsn_ie;
    wpa_state_machine wpa;

    bool countermeasures_on = false;
    std::optional<std::uint32_t> last_mic_failure;  // in ticks
};

// --- sup_events.cpp

void sup_set_state(wpa_supplicant &wpa_s, sup_state state);
void sup_disassociate(wpa_supplicant &wpa_s);
void sup_on_assoc(wpa_supplicant &wpa_s);
void sup_on_disassoc(wpa_supplicant &wpa_s);
void sup_on_mic_failure(wpa_supplicant &wpa_s, bool is_pairwise);
// The elements of the association request, as the module sent them.
void sup_on_assoc_info(wpa_supplicant &wpa_s, byte_span request_ies);
void sup_on_eapol(wpa_supplicant &wpa_s, byte_span eapol);

// --- association.cpp

void sup_request_scan(wpa_supplicant &wpa_s, unsigned milliseconds);
void sup_cancel_scan(wpa_supplicant &wpa_s);
void sup_on_scan_results(wpa_supplicant &wpa_s);
void sup_request_auth_timeout(wpa_supplicant &wpa_s, unsigned seconds);
void sup_cancel_auth_timeout(wpa_supplicant &wpa_s);

// --- sup_handshake.cpp

void wpa_eapol_key_receive(wpa_supplicant &wpa_s, byte_span eapol);
// Tells the access point of a MIC failure.
void wpa_send_key_request(wpa_supplicant &wpa_s, bool is_error, bool is_pairwise);

// --- orvanta.cpp: the driver

// Returns 0, or -1 when the module refuses.
int wpa_driver_orvanta_associate(byte_span own_ie, const std::string &ssid);
int wpa_driver_orvanta_set_key(std::uint32_t cipher, const wifi_address &address,
                               std::uint8_t key_index, byte_span key);
// Hands an event to the functions above.
void do_wpa_driver_wext_event_wireless(wpa_supplicant &wpa_s, byte_span events);
