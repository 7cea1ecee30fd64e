// lan_servers.h: the test LAN's DHCPv6 and DNS servers, and its router's advertisements.
//
// Tests change the members at any time.
#pragma once

#include <map>
#include <string>

#include "machine/network/packets.h"

namespace machine {

struct dhcp6_server {
    static constexpr std::uint16_t port = 547;

    enum message_type : std::uint8_t {
        solicit = 1,
        advertise = 2,
        request = 3,
        renew = 5,
        rebind = 6,
        reply = 7,
        release = 8,
        decline = 9,
    };

    bool serves = false;
    ip_address address = ip("fd00:7::100");
    ip_address dns = ip("fd00:7::1");
    std::string fqdn = "printer.six.test";
    std::string domain = "six.test";
    std::uint32_t preferred_s = 1800;
    std::uint32_t valid_s = 3600;
    std::vector<message_type> heard;  // all of them, also without an answer

    // Returns the reply, if one is due. `self` is the server; its port is always 547.
    std::optional<datagram> answer(const endpoint &self, const datagram &asked);
};

struct dns_server {
    static constexpr std::uint16_t port = 53;

    bool serves = true;
    std::uint8_t failure = 0;  // the response code of every answer; 0: as `hosts` say
    std::map<std::string, ip_address> hosts;  // IPv4 addresses by name

    // It answers under whatever address it was asked.
    std::optional<datagram> answer(const datagram &asked) const;
};

struct ipv6_router {
    bool advertises = false;
    ip_address prefix = ip("fd00:7::");  // of 64 bits
    std::uint32_t preferred_s = 14'400;
    std::uint32_t valid_s = 86'400;

    ip_packet advertisement(const endpoint &self) const;
};

}  // namespace machine
