// station_handshake.h: the station's end of the handshakes of WPA and WPA2.
//
//     message 1: the access point's nonce        ->  message 2: the station's nonce and element
//     message 3: elements; in WPA2 the group key ->  message 4; the keys are installed
//     group 1: a group key                       ->  group 2
//
// A frame that fails a check is dropped; the access point repeats what it misses. The module's
// driver sends the answers and installs the keys:
//
//     auto message = eapol_station_read(station, eapol);
//     if (message && message->has_known_elements)
//         send(eapol_station_answer(station, *message));
#pragma once

#include "common/network/wifi/keys/eapol_key.h"

// What the handshakes of one association agree on.
struct eapol_station_keys {
    std::optional<eapol_ptk> ptk;  // once a MIC has proved it
    eapol_nonce snonce{};
    bool renew_snonce = true;  // at the next message 1
    bool snonce_sent = false;
    std::optional<std::uint64_t> replay_counter;  // of the last frame with a good MIC

    // What the module has. The same key again would count its packets from 0 again.
    std::optional<eapol_ptk> installed_ptk;
    std::optional<eapol_group_key> installed_gtk;

    bool has_installed_ptk() const { return installed_ptk && installed_ptk->tk == ptk->tk; }
    bool has_installed(const eapol_group_key &group) const
    {
        return installed_gtk && installed_gtk->index == group.index &&
               installed_gtk->key == group.key;
    }
};

struct eapol_station {
    crypto_psk psk{};
    wifi_address own_address{}, access_point{};
    wifi_security suites;                            // chosen for this connection; one of each
    std::vector<std::uint8_t> own_ie;                // of the association request
    std::vector<std::uint8_t> ap_wpa_ie, ap_rsn_ie;  // of the access point's beacons

    eapol_station_keys keys;  // the driver empties them at each association
};

enum eapol_step : std::uint8_t { EAPOL_MESSAGE_1, EAPOL_MESSAGE_3, EAPOL_GROUP_1 };

struct eapol_message {
    eapol_step step;
    eapol_key_frame frame;                 // the data are deciphered
    std::optional<eapol_group_key> group;  // group 1 always has one
    // False in a message 3 whose elements aren't those of the beacons. The driver must not answer
    // it, and may leave the network.
    bool has_known_elements = true;
};

// Nothing for a frame that fails a check, or is none of a handshake.
std::optional<eapol_message> eapol_station_read(eapol_station &station, byte_span eapol);
// The whole EAPOL frame. The keys of message 3 and group 1 are still to be installed.
std::vector<std::uint8_t> eapol_station_answer(const eapol_station &station,
                                               const eapol_message &message);
