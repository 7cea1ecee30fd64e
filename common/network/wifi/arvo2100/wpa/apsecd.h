// apsecd.h: the stations of the access point and their keys, which its sources share.
#pragma once

#include <memory>

#include "common/network/wifi/arvo2100/wpa/wpa_common.h"

// The log shows the numbers.
enum apsecd_ptk_state : std::uint8_t {
    APSECD_START = 3,        // message 1 is out
    APSECD_NEGOTIATING = 5,  // message 3 is out
    APSECD_DONE = 7,         // the pairwise key is in
};
enum apsecd_group_state : std::uint8_t { APSECD_GROUP_SENT = 1, APSECD_GROUP_DONE = 3 };

struct apsecd_sta {
    wifi_address address{};
    std::uint8_t link_id = 0;
    // What it asked for when it associated. Without an element it may only register by WPS.
    std::vector<std::uint8_t> wpa_ie;
    wifi_security suites;  // one of each

    apsecd_ptk_state ptk_state = APSECD_START;
    apsecd_group_state group_state = APSECD_GROUP_DONE;
    unsigned timeout_ctr = 0;  // counts messages 1 and 3 that went out
    eapol_nonce anonce{}, snonce{};
    std::optional<eapol_ptk> ptk;  // once message 2 has proved it

    // Replay counters. An answer carries the one of the message that it answers, and is taken once.
    std::uint64_t last_counter = 0;                // of the last message to the station
    std::uint64_t oldest_awaited = 1;              // whose answer is still taken
    std::uint64_t start_counter = 0;               // of message 1
    std::optional<std::uint64_t> request_counter;  // of the station's own last request

    bool is_rsn() const { return suites.protocol == WIFI_PROTOCOL_RSN; }
};

struct apsecd_wps;

struct apsecd_ap {
    static constexpr std::uint8_t group_key_index = 1;
    std::vector<std::uint8_t> gtk;  // the group key, until the network stops
    std::array<std::unique_ptr<apsecd_sta>, arvo_max_links> stations;  // by link id - 1
    std::shared_ptr<apsecd_wps> wps;  // a shared_ptr, since only apsecd_wps.cpp has the type
};

// Null for a stranger.
apsecd_sta *apsecd_find_sta(arvowifi_vif &vif, const wifi_address &station);

// Begins the handshake, with message 1.
void apsecd_4way_start(arvowifi_vif &vif, apsecd_sta &station);
// The station has come to register by WPS, and gets no keys. It can't stay for good.
void apsecd_limit_registration(arvowifi_vif &vif, const apsecd_sta &station);
// Nothing is awaited from the station any more, so it may stay.
void apsecd_handshake_stop(arvowifi_vif &vif, const apsecd_sta &station);
// Takes an EAPOL-Key frame from the station.
void wpa_receive(arvowifi_vif &vif, apsecd_sta &station, byte_span eapol);
