// adhoc_mac.h: the 802.11 of a station in an ad hoc network (IBSS), where there is no access point:
// each member sends beacons, answers probes, and talks to the others directly.
//
//     adhoc_mac one{air, address, {.frame = take}};
//     one.start({.name = "table", .bssid = bssid, .channel = 3});
//
// To join a network that a scan has found, start one of the same name, BSSID and channel.
#pragma once

#include <string>

#include "machine/radio/air.h"
#include "machine/radio/frames.h"
#include "machine/radio/link_keys.h"

namespace machine {

struct adhoc_settings {
    std::string name;
    mac_address bssid;
    unsigned channel = 6;
    unsigned beacon_interval = 100;  // in units of 1,024 us
    bool is_protected = false;       // what beacons say; the WEP keys are in keys()
};

struct adhoc_events {
    // An Ethernet frame has arrived.
    std::function<void(frame_view ethernet)> frame = [](frame_view) {};
    // Another member is heard for the first time, or none any more.
    std::function<void(bool is_heard)> company = [](bool) {};
};

class adhoc_mac : public radio {
public:
    adhoc_mac(air &around, const mac_address &address, adhoc_events events);
    ~adhoc_mac() override;

    // Starts again when it runs already.
    void start(adhoc_settings settings);
    // Company isn't reported as gone.
    void stop();
    bool is_running() const { return beacon_.pending(); }
    const mac_address &bssid() const { return settings_.bssid; }

    // They last until the object ends.
    link_keys &keys() { return keys_; }

    // An Ethernet frame for another member, or for all. `sent(false)` comes at once while it
    // doesn't run.
    void send(frame_view ethernet, air::sent_action sent = {});

    unsigned channel() const override { return is_running() ? settings_.channel : deaf; }
    bool owns(const mac_address &address) const override
    {
        return is_running() && address == address_;
    }
    void hear(const air_frame &heard) override;

private:
    void send_beacon();
    void announce(frame_kind kind, const mac_address &to);
    void note_company();

    air &air_;
    const mac_address address_;
    adhoc_events events_;
    adhoc_settings settings_;
    link_keys keys_;
    std::uint16_t sequence_ = 0;
    event beacon_{[this] { send_beacon(); }};
    event alone_{[this] { events_.company(false); }};
};

}  // namespace machine
