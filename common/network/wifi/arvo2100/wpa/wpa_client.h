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
    unsigned eapol_count = 0;  // frames that have come since the association
    eapol_station handshake;
};

// Chooses the handshake's suites from what `vif.bss` offers. False when it offers none that the
// printer can use with a passphrase.
bool set_suites(arvowifi_vif &vif);
// Completes `vif.config` for `vif.bss`, with these suites or with WEP, whose key it installs. False
// when the network isn't secured as the user wants, or the WEP key has a wrong length.
bool wpa_client_set_suites_to_config(arvowifi_vif &vif);

// Takes any EAPOL frame from the access point.
void arvowifi_wpa_client_rx_eapol(arvowifi_vif &vif, byte_span eapol);
// Answers a frame of the handshakes, and ignores others.
void wpa_rx_eapol_key(arvowifi_vif &vif, byte_span eapol);
// The handshakes have put the keys in place. Data may pass once the last answer has left.
void wpa_key_neg_complete(arvowifi_vif &vif);

// Takes an EAPOL frame while WPS runs. Returns 0, or a negative number for a frame that is damaged
// (-1, -4) or to which WPS has no answer (-7).
int wpa_wsc_rx_process(arvowifi_vif &vif, byte_span eapol);
// Sends a frame to the access point. Returns 0, or -1 while the station isn't associated.
int wpa_eapol_send(arvowifi_vif &vif, eapol_type type, byte_span body = {});
