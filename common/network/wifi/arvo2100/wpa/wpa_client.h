// wpa_client.h: the state of a station's connection, which its sources share.
#pragma once

#include "common/network/wifi/arvo2100/wpa/wpa_common.h"
#include "common/network/wifi/keys/station_handshake.h"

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

struct arvo_supplicant_t {
    wpa_client_state wpa_state = WPA_IDLE;
    unsigned eapol_count = 0;  // since the association
    eapol_station handshake;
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
