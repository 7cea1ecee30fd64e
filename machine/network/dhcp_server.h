// dhcp_server.h: a DHCP and BOOTP server that has one address to give.
#pragma once

#include <map>
#include <string>

#include "machine/network/packets.h"

namespace machine {

class dhcp_server {
public:
    static constexpr std::uint16_t port = 67;
    static constexpr std::uint32_t for_ever = 0xFFFFFFFF;

    // The values of DHCP's option 53. A message without that option is one of BOOTP.
    enum message_type : std::uint8_t {
        bootp,
        discover,
        offer,
        request,
        decline,
        ack,
        nak,
        release
    };

    struct client_message {
        message_type type;
        bool is_broadcast;
        std::map<std::uint8_t, bytes> options;  // by their codes
    };

    bool serves_dhcp = true;
    bool serves_bootp = false;
    // What the replies say. What is empty is left out. A request for another address than `address`
    // gets a NAK.
    ip_address address, mask, router, wins;
    std::vector<ip_address> dns;
    std::string host_name, domain_name;
    std::uint32_t lease_s = for_ever;

    // Sees each message, also those that get no answer.
    std::function<void(const client_message &)> on_message;

    // Returns the reply, if one is due. `self` is the server; its port is always 67.
    std::optional<datagram> answer(const endpoint &self, const datagram &asked) const;

private:
    bytes options_of(message_type type, const endpoint &self) const;
};

}  // namespace machine
