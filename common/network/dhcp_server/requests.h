// requests.h: what the DHCP server answers. The messages are those of RFC 2131, with the options of
// RFC 2132:
//
//     op, htype, hlen, hops       8 bits each
//     xid                         32 bits, chosen by the client
//     secs, flags                 16 bits each
//     ciaddr, yiaddr              the address that the client has, and the one that it gets
//     siaddr, giaddr              the server's, and a relay's
//     chaddr, sname, file         16, 64 and 128 bytes
//     magic cookie                32 bits
//     options                     code, length and data each, up to the code 255
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/base/bytes/byte_reader.h"
#include "kits/tcpip/dhcp_options.h"

class dhcpd_leases;

enum dhcp_message_type : std::uint8_t {
    DHCPDISCOVER = 1,
    DHCPOFFER,
    DHCPREQUEST,
    DHCPDECLINE,
    DHCPACK,
    DHCPNAK,
    DHCPRELEASE,
    DHCPINFORM,
};

// The longest message, in either direction.
constexpr std::size_t dhcpd_message_size = 548;

// Returns the size of the reply, or 0 when there is none. `client_address` is where the request
// came from, and then where the reply goes; 0 stands for a client that has no address yet. Tells
// the Wi-Fi layer who has got an address.
std::size_t dhcpd_process_request(dhcpd_leases &leases, byte_span packet,
                                  std::span<std::uint8_t> reply, std::uint32_t &client_address);
