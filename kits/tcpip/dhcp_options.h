// dhcp_options.h: the codes of DHCP's options (RFC 2132), and the cookie before them.
#pragma once

#include <cstdint>

// A number in host order; on the wire its bytes are 63 82 53 63.
constexpr std::uint32_t dhcp_magic_cookie = 0x63825363;

enum dhcp_option : std::uint8_t {
    // This code and option_end are single bytes; the others are followed by a length byte and that
    // many bytes of data.
    option_pad = 0,
    option_subnet_mask = 1,
    option_router = 3,
    option_dns = 6,
    option_host_name = 12,
    option_domain_name = 15,
    option_wins = 44,
    option_requested_address = 50,
    option_lease_time = 51,
    option_overload = 52,
    option_message_type = 53,
    option_server = 54,
    option_wanted_options = 55,
    option_renewal_time = 58,
    option_rebinding_time = 59,
    option_client_id = 61,
    option_fqdn = 81,
    option_end = 255,
};
