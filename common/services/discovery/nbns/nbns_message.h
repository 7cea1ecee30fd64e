// nbns_message.h: what the NetBIOS name service (RFC 1002) adds to DNS's format of messages.
#pragma once

#include <cstdint>

enum nbns_type : std::uint16_t { nbns_type_address = 0x20, nbns_type_node_status = 0x21 };

// In a message's flags.
enum nbns_opcode : std::uint16_t {
    nbns_op_query = 0 << 11,
    nbns_op_registration = 5 << 11,
    nbns_op_release = 6 << 11,
    nbns_op_wait = 7 << 11,
};
constexpr std::uint16_t nbns_flag_broadcast = 0x0010;
constexpr std::uint16_t nbns_rcode_name_is_active = 6;
