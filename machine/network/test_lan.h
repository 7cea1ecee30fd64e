// test_lan.h: a network in simulated time, for tests. Every run gives the same frames.
//
//     test_lan lan{board.ethernet()};
//     lan.dhcp.lease_s = 600;
//     lan.router.advertises = true;
//
// It is a switch with three ports: the printer's cable, a cable for a peer with a TCP/IP stack (see
// testing/lan_host.h), and a server. The server is 192.168.7.1 and fe80::1. It answers ARP,
// neighbour solicitations and IPv4's ping, and gives the printer 192.168.7.20 by DHCP. The peer
// reaches only the printer, and doesn't get its UDP datagrams to groups.
#pragma once

#include <random>
#include <set>

#include "machine/network/dhcp_server.h"
#include "machine/network/lan_servers.h"

namespace machine {

class test_lan {
public:
    explicit test_lan(cable &printer_cable);
    test_lan(const test_lan &) = delete;
    test_lan &operator=(const test_lan &) = delete;

    const endpoint server{{0x02, 0, 0, 0, 0, 1}, ip("192.168.7.1")};
    const endpoint server6{server.mac, ip("fe80::1")};

    dhcp_server dhcp;
    dhcp6_server dhcp6;
    dns_server dns;
    ipv6_router router;
    // Further addresses that the server answers for: for conflicts, or as a second DNS server.
    std::set<ip_address> occupied;
    // The share of the frames to and from the printer that get lost.
    double loss = 0;

    // What has arrived from the printer by UDP, also for groups and the peer; tests may clear it.
    std::vector<datagram> datagrams;
    // The messages of DHCP and BOOTP that have arrived.
    std::vector<dhcp_server::client_message> dhcp_messages;

    // The printer's MAC address, once it has sent a frame, and the address that DHCP gives.
    endpoint printer(std::uint16_t port = 0) const { return {printer_mac_, dhcp.address, port}; }
    cable &peer_cable() { return peer_cable_; }

    // These send to the printer.
    void send(frame_view sent);
    void send(const datagram &sent) { send(write_frame(sent)); }
    void advertise_router() { send(write_frame(router.advertisement(server6))); }
    // Announces that the server has this address.
    void claim(const ip_address &address);

private:
    bool is_lost();
    bool answers_for(const ip_address &address) const;
    void take_from_printer(frame_view sent);
    void serve_arp(const arp_packet &asked);
    void serve_icmp(const ip_packet &asked);
    void serve_udp(const datagram &asked);
    void advertise_neighbour(const ip_address &address, const endpoint &to);

    cable &printer_cable_;
    cable peer_cable_;
    mac_address printer_mac_{};
    std::minstd_rand dice_;
};

}  // namespace machine
