// guest.h: a phone or a computer in the air. It joins a network by name and passphrase, as its user
// would, and carries the Ethernet frames of the network stack at the other end of its cable.
//
//     cable to_stack;
//     wifi_guest phone{air, address, to_stack};
//     lan_host stack{"phone", address, to_stack};    // in tests, see testing/lan_host.h
//     phone.join("home", "home-network", [&](wifi_guest::outcome result) { ... });
#pragma once

#include "machine/network/cable.h"
#include "machine/radio/security.h"
#include "machine/radio/station_mac.h"
#include "machine/radio/supplicant.h"

namespace machine {

class wifi_guest {
public:
    enum class outcome : std::uint8_t {
        joined,
        not_found,  // no network of this name has a security that fits
        refused,    // or it didn't answer
        no_keys,    // the passphrase is wrong
    };

    wifi_guest(air &around, const mac_address &address, cable &stack, int signal = usual_signal);
    wifi_guest(const wifi_guest &) = delete;
    wifi_guest &operator=(const wifi_guest &) = delete;

    // An empty passphrase joins open networks only. One of 5 or 13 characters also fits a network
    // with WEP, as its first key. `done` isn't called after leave() or another join().
    void join(std::string name, std::string passphrase, std::function<void(outcome)> done);
    void leave();
    bool is_connected() const { return is_connected_; }

    // For what else a station can do: doze, tell the signal.
    station_mac &station() { return station_; }

private:
    void search();
    void choose(const std::vector<heard_network> &found);
    bool fits(const heard_network &network) const;
    // Sets the WEP key or the supplicant up, and returns the order for the station.
    join_order prepare_to_join(const heard_network &network);
    void prepare_handshake(frame_view beacon_elements, security_element offered, join_order &order);
    void take_join_result(const join_result &result);
    void take(frame_view ethernet);
    void end(outcome result);

    cable &stack_;
    station_mac station_;
    std::string name_, passphrase_;
    unsigned scans_left_ = 0;
    std::function<void(outcome)> done_;
    std::optional<supplicant> supplicant_;
    event handshake_late_{[this] { end(outcome::no_keys); }};
    bool is_connected_ = false;
};

}  // namespace machine
