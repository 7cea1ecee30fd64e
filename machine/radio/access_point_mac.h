// access_point_mac.h: the 802.11 of an access point. It sends beacons, admits stations, checks
// their passphrase, and carries Ethernet frames between them and the network behind it.
//
//     access_point_mac cafe{air, address, {.frame = send_to_wire}};
//     cafe.start({.name = "cafe", .channel = 1});
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <set>

#include "machine/radio/air.h"
#include "machine/radio/authenticator.h"
#include "machine/radio/frames.h"
#include "machine/radio/link_keys.h"
#include "machine/radio/security.h"

namespace machine {

struct access_point_settings {
    enum class filter : std::uint8_t { none, only_these, not_these };

    std::string name;  // up to 32 bytes
    bool is_hidden = false;
    unsigned channel = 6;
    unsigned beacon_interval = 100;  // in units of 1,024 us
    unsigned dtim_period = 2;        // every so many beacons, group frames follow
    network_security security;
    unsigned most_stations = 10;
    filter addresses = filter::none;     // which stations may join
    std::set<mac_address> filtered;      // "these"
    nanoseconds station_timeout = 300s;  // silent stations are asked whether they are there
    nanoseconds rekey_time{0};           // a new group key after so long; 0: never
    handshake_patience handshake;
    bool has_11n = true;                       // with WMM
    bytes beacon_elements, response_elements;  // further ones; the latter in probe responses
};

struct access_point_events {
    // A station sends to the network behind, or to the access point itself. The handshake's frames
    // stay within; other EAPOL frames come here, also before the station has joined.
    std::function<void(frame_view ethernet)> frame = [](frame_view) {};
    // Each probe, association and reassociation request, whole, before it is answered.
    std::function<void(const air_frame &request)> request = [](const air_frame &) {};
    // The station may exchange data from now on.
    std::function<void(const mac_address &)> joined = [](const mac_address &) {};
    // The station has gone or was thrown out, whether its handshake was done or not.
    std::function<void(const mac_address &, std::uint16_t reason)> left = [](const mac_address &,
                                                                             std::uint16_t) {};
};

struct guest_status {
    mac_address address;
    int signal;  // of its last frame, in dBm
    bool is_dozing;
    bool may_send;  // its handshake is done, or none is needed
};

class access_point_mac : public radio {
public:
    access_point_mac(air &around, const mac_address &address, access_point_events events,
                     int signal = usual_signal);
    ~access_point_mac() override;

    const mac_address &address() const { return address_; }

    // Starts again when it runs already. All stations are thrown out first.
    void start(access_point_settings settings);
    void stop();
    bool is_running() const { return beacon_.pending(); }

    // Changes the further elements while it runs.
    void set_elements(bytes beacon, bytes probe_response)
    {
        settings_.beacon_elements = std::move(beacon);
        settings_.response_elements = std::move(probe_response);
    }

    // An Ethernet frame for a station, or for all. Frames for strangers are dropped, and all but
    // EAPOL for stations whose handshake isn't done.
    void send(frame_view ethernet);
    std::vector<guest_status> stations() const;
    void throw_out(const mac_address &station, std::uint16_t reason = reason_unspecified);
    // Another handshake, in the middle of a connection.
    void renew_pairwise_key(const mac_address &station);

    unsigned channel() const override { return is_running() ? settings_.channel : deaf; }
    bool owns(const mac_address &address) const override
    {
        return is_running() && address == address_;
    }
    void hear(const air_frame &heard) override;

private:
    struct station {
        mac_address address;
        std::uint16_t id = 0;
        int signal = 0;
        bool may_send = false;  // otherwise only EAPOL passes
        bool has_qos = false;
        bool is_dozing = false;
        bool is_asked = false;  // whether it is still there
        nanoseconds last_heard{0};
        link_keys keys;
        std::deque<frame> waiting;
        std::optional<authenticator> handshake;
    };
    using station_place = std::map<mac_address, std::unique_ptr<station>>::iterator;

    station *find(const mac_address &address);
    void make_group_key();
    void renew_group_key();
    void use_group_key();

    bytes announcement(frame_kind kind, const mac_address &to, bool is_named) const;
    void append_11n(bytes &to) const;
    void append_tim(bytes &to) const;
    void send_beacon();
    void send_waiting_group_frames();
    void ask_silent_stations();
    void ask(const mac_address &silent);

    void take_management(const air_frame &heard, const mpdu_header &header);
    void answer_probe(const air_frame &heard, const mpdu_header &header);
    void answer_authentication(frame_view mpdu, const mpdu_header &header);
    void answer_association(const air_frame &heard, const mpdu_header &header);
    void decline_block_acknowledgement(frame_view mpdu, const mpdu_header &header);
    bool is_welcome(const mac_address &address) const;
    std::uint16_t judge(const mac_address &who, frame_view elements,
                        const std::optional<security_element> &chosen) const;
    std::uint16_t free_id() const;
    void begin_handshake(station &guest, const security_element &chosen, bytes element);
    void let_in(station &guest);
    void remove(station_place gone, std::uint16_t reason);

    void take_data(bytes mpdu, station &from);
    void pass_on(const station &from, frame_view ethernet);
    void note_power_save(station &guest, bool dozing);
    void send_to(station &guest, frame_view ethernet);
    void send_waiting(station &guest);
    void transmit_data(station *to, frame_view ethernet, bool more_follow = false);
    void transmit_management(frame_kind kind, const mac_address &to, frame_view body);
    void transmit(bytes mpdu, unsigned rate, air::sent_action sent = {});

    air &air_;
    const mac_address address_;
    access_point_events events_;
    access_point_settings settings_;
    bytes wpa_element_, wpa2_element_;  // each empty when the network doesn't offer it
    bytes network_key_;                 // empty without a handshake

    std::map<mac_address, std::unique_ptr<station>> stations_;
    // Until the next beacon, since one of their own actions may have removed them.
    std::vector<std::unique_ptr<station>> removed_;

    group_key group_{};      // the newest one
    unsigned used_key_ = 0;  // the id of the one that encrypts
    link_keys group_keys_;
    std::vector<frame> waiting_group_frames_;
    unsigned dtim_count_ = 0;
    std::uint16_t sequence_ = 0;

    event beacon_{[this] { send_beacon(); }};
    event rekey_{[this] { renew_group_key(); }};
};

}  // namespace machine
