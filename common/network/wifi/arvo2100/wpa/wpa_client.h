// wpa_client.h: the state of a station's connection, which its sources share.
#pragma once

#include "common/network/wifi/arvo2100/wpa/wpa_common.h"

// The log shows the numbers.
enum wpa_client_state : std::uint8_t {
    WPA_IDLE = 0,
    WPA_AUTHENTICATING = 4,
    WPA_ASSOCIATING = 5,
    WPA_ASSOCIATED = 6,
    WPA_PAIRWISE_HANDSHAKE = 7,
    WPA_GROUP_HANDSHAKE = 8,
    WPA_CONNECTED = 9,
};

// What the keys are made of.
struct arvo_wpa_key_state_t {
    crypto_psk pmk{};
    std::optional<eapol_ptk> ptk;  // once a MIC has proved it
    eapol_nonce snonce{};
    bool renew_snonce = true;  // at the next message 1
    bool snonce_sent = false;
    std::optional<std::uint64_t> replay_counter;  // of the last frame with a good MIC

    // What the module has. The same key again would count its packets from 0 again.
    std::optional<eapol_ptk> installed_ptk;
    std::optional<eapol_group_key> installed_gtk;
};

struct arvo_supplicant_t {
    wpa_client_state wpa_state = WPA_IDLE;
    unsigned eapol_count = 0;  // since the association

    wifi_security suites;  // chosen for this connection; one of each
    std::vector<std::uint8_t> own_ie, ap_wpa_ie, ap_rsn_ie;

    arvo_wpa_key_state_t keys;
};

// Chooses the suites from what the network offers. False when it offers none that the printer can
// use with a passphrase.
bool set_suites(arvowifi_vif &vif);
// Completes `vif.config` for the network. False when the network isn't of the kind that is wanted.
bool wpa_client_set_suites_to_config(arvowifi_vif &vif);

// Any EAPOL frame, and one for the handshakes.
void arvowifi_wpa_client_rx_eapol(arvowifi_vif &vif, byte_span eapol);
void wpa_rx_eapol_key(arvowifi_vif &vif, byte_span eapol);
// They have put the keys in place.
void wpa_key_neg_complete(arvowifi_vif &vif);

// An EAPOL frame while WPS runs. Returns 0 or an error.
int wpa_wsc_rx_process(arvowifi_vif &vif, byte_span eapol);
// To the access point. Returns -1 when there is none.
int wpa_eapol_send(arvowifi_vif &vif, eapol_type type, byte_span body = {});
