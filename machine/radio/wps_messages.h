// wps_messages.h: what the messages of WPS consist of, and how EAP carries them.
//
//     EAP          code (1) | identifier (1) | size (2) | type (1) | what this type has
//     WPS in it    00 37 2A 00 00 00 01 | op (1) | flags (1) | message
//     message      attributes: id (2) | size (2) | value
#pragma once

#include <string_view>

#include "common/network/wps/attribute_ids.h"
#include "machine/network/packets.h"

namespace machine::wps {

constexpr std::uint8_t eap_request = 1, eap_response = 2, eap_failure = 4;
constexpr std::uint8_t eap_identity = 1, eap_expanded = 254;
constexpr std::size_t attribute_head_size = 4;
constexpr std::size_t eap_head_size = 4, eap_type_place = 4, eap_op_place = 12,
                      eap_message_place = 14;
// How a guest of WPS answers the question for its identity.
constexpr std::string_view guest_identity = "WFA-SimpleConfig-Enrollee-1-0";

enum op : std::uint8_t { op_start = 1, op_nack = 3, op_message = 4, op_done = 5 };
// M2D answers a guest that comes with another kind of password.
enum type : std::uint8_t { none = 0, m1 = 4, m2, m2d, m3, m4, m5, m6, m7, m8, ack, nack, done };

// Values of WPS_DEV_PASSWORD_ID.
constexpr std::uint16_t password_of_device = 0, password_of_button = 4;

inline bytes attribute(unsigned id, const bytes &value)
{
    bytes written;
    append_be16(written, id);
    append_be16(written, value.size());
    append(written, value);
    return written;
}

// What stands in EAP from its type on.
inline bytes eap_content(std::uint8_t op_code, const bytes &message)
{
    bytes written{eap_expanded, 0x00, 0x37, 0x2A, 0, 0, 0, 1, op_code, 0};
    append(written, message);
    return written;
}

}  // namespace machine::wps
