// local_network.h: a network that holds the printer, this computer and the guests of its Wi-Fi, and
// needs no privileges. Ports of 127.0.0.1 are forwarded to the printer.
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

    // See slirp_host.
    bool forward(const port_forward &wanted) { return slirp_.forward(wanted); }
    // Whether a station is a guest. Everybody else who asks for an address is taken for the
    // printer, by cable or by Wi-Fi, and gets the one that the forwards lead to.
    std::function<bool(const mac_address &)> is_guest = [](const mac_address &) { return false; };
    // `on_reachable` is called when the printer has its address for the first time.
    void start(std::function<void()> on_reachable);

private:
    void take_from_printer(frame_view sent);
    void pass_to_printer(frame_view arriving);
    void give_printer_address(const datagram &asked);
    void give_guest_address(const datagram &asked);
    bool may_leave(const ip_packet &packet) const;
    void admit_clients();

    cable &cable_;
    reach reach_;
    slirp_host slirp_;
    dhcp_server dhcp_;
    std::vector<mac_address> guests_;  // in the order of their addresses
    const ip_address host_ = ip(slirp_host::host_address);
    std::bitset<65536> udp_client_ports_;           // which the printer may answer
    event admission_{[this] { admit_clients(); }};  // soon after the printer has its address
    bool printer_has_address_ = false;
    std::function<void()> on_reachable_;
};

}  // namespace machine
