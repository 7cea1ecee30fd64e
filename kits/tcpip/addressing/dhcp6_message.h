// dhcp6_message.h: the messages of DHCPv6 (RFC 8415).
//
//   message       type [1], transaction [3], options
//   option        code [2], length [2], value
//   IA_NA value   identifier [4], T1 [4], T2 [4], options
//   address value address [16], preferred lifetime [4], valid lifetime [4], options
#pragma once

#include "common/base/bytes/byte_reader.h"
#include "kits/tcpip/ipv6.h"

namespace tcpip {

enum class dhcp6_type : std::uint8_t {
    solicit = 1,
    advertise = 2,
    request = 3,
    renew = 5,
    rebind = 6,
    reply = 7,
    release = 8,
    decline = 9,
};

// The unique identifier of a client or a server.
using duid = std::vector<std::uint8_t>;

// What the client proposes to the server.
struct dhcp6_wishes {
    unsigned requests = 0;       // bits TM_6_DHCP_REQUEST_...
    std::uint32_t renew_s = 0;   // T1
    std::uint32_t rebind_s = 0;  // T2
    std::uint32_t preferred_s = 0;
    std::uint32_t valid_s = 0;
};

struct dhcp6_request {
    dhcp6_type type;
    std::uint32_t transaction;
    std::uint64_t elapsed_ms = 0;
    duid client;
    duid server;  // may be empty
    std::vector<tm_in6_addr> addresses;
    std::string_view fqdn;
    dhcp6_wishes wishes;
};

struct dhcp6_reply {
    dhcp6_type type;
    std::uint32_t transaction;
    duid client, server;
    bool succeeded = true;  // no status code says otherwise
    std::uint32_t renew_s = 0;
    std::uint32_t rebind_s = 0;
    tm_6_boot_entry entry;
};

duid duid_of(const tm_mac_addr &mac);
std::vector<std::uint8_t> write_dhcp6_request(const dhcp6_request &request);
// Nothing for a malformed message, and for one that names no server.
std::optional<dhcp6_reply> read_dhcp6_reply(byte_span message);

}  // namespace tcpip
