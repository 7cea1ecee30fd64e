// station_mac.h: the 802.11 of a station: it scans, joins a network, and exchanges Ethernet frames
// there. Keys come from its owner: a module's driver, or the supplicant of a guest (see guest.h).
//
//     station_mac phone{air, address, {.frame = take, .lost = search_again}};
//     phone.scan({.names = {"home"}}, [&](std::vector<heard_network> found) { ... });
//     phone.join({.bssid = bssid, .channel = 6, .elements = elements},
//                [&](join_result result) { ... });
#pragma once

#include "machine/radio/abilities.h"
#include "machine/radio/air.h"
#include "machine/radio/frames.h"
#include "machine/radio/link_keys.h"

namespace machine {

struct scan_order {
    std::vector<unsigned> channels = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13};
    // Asks on each channel for each of these; an empty name asks for all. Without any it only
    // listens.
    std::vector<std::string> names = {""};
    nanoseconds dwell = 50ms;  // on each channel; listening alone takes 110 ms to hear every beacon
    bytes elements;            // added to the probe requests
};

struct heard_network {
    bytes mpdu;  // the whole beacon or probe response
    unsigned channel;
    int signal;
    nanoseconds time;  // the board's
};

enum class authentication : std::uint16_t { open = 0, shared_key = 1 };

struct join_order {
    mac_address bssid;
    unsigned channel;
    authentication algorithm = authentication::open;  // for a shared key the WEP keys must be set
    std::uint16_t capabilities = capability_network | capability_short_slot;
    std::uint16_t listen_interval = 10;  // in beacon intervals
    bytes elements;                      // of the association request: name, rates and all others
};

struct join_result {
    static constexpr std::uint16_t no_answer = 0xFFFF;

    std::uint16_t status = no_answer;  // the access point's; status_good: joined
    bytes response;                    // the whole frame that decided it, or nothing
};

struct station_events {
    // An Ethernet frame has arrived, EAPOL too.
    std::function<void(frame_view ethernet)> frame = [](frame_view) {};
    // The access point has thrown the station out, with this reason, or isn't heard any more
    // (`reason_not_heard`).
    std::function<void(std::uint16_t reason)> lost = [](std::uint16_t) {};
    // An action frame's body, from its category on.
    std::function<void(frame_view body)> action = [](frame_view) {};
};

class station_mac : public radio {
public:
    station_mac(air &around, const mac_address &address, station_events events,
                int signal = usual_signal);
    ~station_mac() override;

    const mac_address &address() const { return address_; }

    // One entry for each network, in the order in which they were heard. A scan while joined tells
    // the access point that the station is away, and takes no frames meanwhile. A new scan replaces
    // one that runs, and so does join(): the old `found` isn't called then, nor after stop_scan().
    void scan(scan_order order, std::function<void(std::vector<heard_network>)> found);
    void stop_scan();

    // Leaves the old network first. `done` isn't called after leave() or another join().
    void join(join_order order, std::function<void(join_result)> done);
    void leave(std::uint16_t reason = reason_leaving);
    bool is_joined() const { return state_ == state::joined; }
    const mac_address &bssid() const { return order_.bssid; }
    // That of the access point's last frame, in dBm.
    int signal() const { return signal_; }

    // They last until leave(), join() or a loss.
    link_keys &keys() { return keys_; }

    // An Ethernet frame for the network. `sent(false)` comes at once while the station isn't
    // joined.
    void send(frame_view ethernet, air::sent_action sent = {});

    void send_action(frame_view body) { transmit_management(frame_kind::action, body); }
    // The header of the frame that an event tells about.
    const mpdu_header &received() const { return received_; }

    // A dozing station hears its access point only when that has frames for it.
    void doze(bool dozing);

    // How long without a beacon until the network is lost.
    nanoseconds patience = 3s;

    unsigned channel() const override;
    bool owns(const mac_address &address) const override { return address == address_; }
    void hear(const air_frame &heard) override;

private:
    enum class state : std::uint8_t { idle, authenticating, associating, joined };

    void next_channel();
    void note_network(const air_frame &heard);
    void send_request();
    void take_authentication(frame_view mpdu);
    void answer_challenge(frame_view mpdu);
    void take_association(frame_view mpdu);
    void end_joining(join_result result);
    void lose(std::uint16_t reason);
    void forget_network();
    void take_beacon(frame_view mpdu);
    void take_data(const bytes &received);
    void poll_for_frame();
    void transmit_null(bool power_save);
    void transmit_management(frame_kind kind, frame_view body);
    void transmit_management(frame_kind kind, const mac_address &to, const mac_address &bssid,
                             frame_view body);
    void transmit(bytes mpdu, unsigned rate, air::sent_action sent = {});

    air &air_;
    const mac_address address_;
    station_events events_;

    std::optional<scan_order> scan_;
    std::size_t scan_place_ = 0;
    std::vector<heard_network> found_;
    std::function<void(std::vector<heard_network>)> scan_done_;
    event dwell_over_{[this] { next_channel(); }};

    state state_ = state::idle;
    join_order order_{};
    std::function<void(join_result)> join_done_;
    unsigned tries_ = 0;
    event answer_late_{[this] { send_request(); }};
    event beacons_lost_{[this] { lose(reason_not_heard); }};

    link_keys keys_;
    std::uint16_t association_id_ = 0;
    std::uint16_t sequence_ = 0;
    mpdu_header received_{};
    int signal_ = 0;
    bool has_qos_ = false;
    bool is_dozing_ = false;
};

}  // namespace machine
