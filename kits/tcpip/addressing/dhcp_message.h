// dhcp_message.h: the messages of DHCP (RFC 2131, 2132) and BOOTP (RFC 951).
//
//     0  operation, hardware type, address length, hops
//     4  transaction                  8  seconds, flags
//    12  client's address            16  address given to the client
//    20  next server                 24  relay
//    28  client's MAC address [16]   44  server name [64]     108  boot file [128]
//   236  magic cookie               240  options: code, length, value
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "common/base/bytes/byte_reader.h"
#include "kits/tcpip/ipv4.h"

namespace tcpip {

enum class dhcp_type : std::uint8_t {
    bootp = 0,  // no message type
    discover = 1,
    offer = 2,
    request = 3,
    ack = 5,
    nak = 6,
    release = 7,
};

using dhcp_options = std::map<std::uint8_t, std::vector<std::uint8_t>>;

// What is 0 or empty is left out.
struct dhcp_request {
    dhcp_type type;
    std::uint32_t transaction;
    std::uint16_t seconds = 0;
    tm_mac_addr mac;
    std::uint32_t own_address = 0;        // of a client that has it already
    std::uint32_t requested_address = 0;  // these two are sent as options
    std::uint32_t server = 0;
    std::string_view fqdn;
    dhcp_options options;
};

struct dhcp_reply {
    dhcp_type type = dhcp_type::bootp;
    std::uint32_t transaction;
    tm_mac_addr mac;
    tm_boot_entry entry;
    std::uint32_t renew_s = 0;  // T1 and T2; 0 when the server gave none
    std::uint32_t rebind_s = 0;
};

std::vector<std::uint8_t> write_dhcp_request(const dhcp_request &request);
// Nothing for a message that is too short, or no reply.
std::optional<dhcp_reply> read_dhcp_reply(byte_span message);

}  // namespace tcpip
