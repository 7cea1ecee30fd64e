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
    unsigned timeout_ctr = 0;  // messages 1 and 3 that went out
    eapol_nonce anonce{}, snonce{};
    std::optional<eapol_ptk> ptk;  // once message 2 has proved it

    // Answers carry the counter of what they answer. Each is taken once.
    std::uint64_t last_counter = 0, oldest_awaited = 1, start_counter = 0;
    std::optional<std::uint64_t> request_counter;

    bool is_rsn() const { return suites.protocol == WIFI_PROTOCOL_RSN; }
};

struct apsecd_wps;

struct apsecd_ap {
    // The group key serves until the network stops.
    static constexpr std::uint8_t group_index = 1;
    std::vector<std::uint8_t> gtk;
    std::array<std::unique_ptr<apsecd_sta>, arvo_max_links> stations;  // by link id - 1
    std::shared_ptr<apsecd_wps> wps;  // shared, since only `wps` knows the type
};

apsecd_sta *apsecd_find_sta(arvowifi_vif &vif, const wifi_address &station);

void apsecd_4way_start(arvowifi_vif &vif, apsecd_sta &station);
// The station has come to register by WPS, and gets no keys. It can't stay for good.
void apsecd_limit_registration(arvowifi_vif &vif, const apsecd_sta &station);
// Nothing is awaited any more.
void apsecd_handshake_stop(arvowifi_vif &vif, const apsecd_sta &station);
// An EAPOL-Key frame.
void wpa_receive(arvowifi_vif &vif, apsecd_sta &station, byte_span eapol);
