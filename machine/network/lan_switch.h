// lan_switch.h: a learning switch, for a network that more than the printer's own cable leads to.
//
//     lan_switch lan;
//     lan.attach(board.ethernet());
//     local_network local{lan.uplink(), ...};
//     unsigned port = lan.add_port([&](frame_view frame) { access_point.send(frame); });
//
// Frames pass at once. All of this runs on the core's host thread.
#pragma once

#include <map>

#include "machine/network/cable.h"
#include "machine/network/packets.h"

namespace machine {

class lan_switch {
public:
    lan_switch();
    lan_switch(const lan_switch &) = delete;
    lan_switch &operator=(const lan_switch &) = delete;

    // For the network itself to connect to.
    cable &uplink() { return uplink_; }
    // A cable that leads to a device. It has a link while the uplink has one.
    void attach(cable &device);

    // Returns the port's number, for take(). `out` gets the frames that leave there.
    unsigned add_port(cable::frame_handler out);
    // A frame comes in at this port.
    void take(unsigned port, frame_view arriving);

private:
    void set_link(cable &device, unsigned port);

    cable uplink_;
    std::vector<cable::frame_handler> ports_;
    std::vector<std::function<void()>> devices_;  // each sets a device's link
    std::map<mac_address, unsigned> stations_;
};

}  // namespace machine
