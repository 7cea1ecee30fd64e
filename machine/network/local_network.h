// local_network.h: a network that holds only the printer and this computer, and needs no
// privileges. Ports of 127.0.0.1 are forwarded to the printer.
//
// The object must stay until the program ends.
#pragma once

#include <bitset>

#include "machine/core/clock.h"
#include "machine/network/dhcp_server.h"
#include "machine/network/slirp_host.h"

namespace machine {

class local_network {
public:
    enum class reach {
        answers_only,  // the printer can only answer clients of the forwards
        anywhere,      // it can also open connections, as this computer would
    };

    local_network(cable &to_printer, reach allowed);

    // Before start(): opens all the host's ports, or none.
    bool forward(std::span<const port_forward> forwards) { return slirp_.forward(forwards); }
    // `on_reachable` is called when the printer has its address for the first time.
    void start(std::function<void()> on_reachable);

private:
    void take_from_printer(frame_view sent);
    void pass_to_printer(frame_view arriving);
    bool may_leave(const ip_packet &packet) const;
    void admit_clients();

    cable &cable_;
    reach reach_;
    slirp_host slirp_;
    dhcp_server dhcp_;
    const ip_address host_ = ip(slirp_host::host_address);
    std::bitset<65536> udp_client_ports_;
    event admission_{[this] { admit_clients(); }};
    bool printer_has_address_ = false;
    std::function<void()> on_reachable_;
};

}  // namespace machine
