// wps_messages.h: what the messages of WPS consist of, and how EAP carries them.
//
//     EAP          code (1) | identifier (1) | size (2) | type (1) | what this type has
//     WPS in it    00 37 2A 00 00 00 01 | op (1) | flags (1) | message
//     message      attributes: id (2) | size (2) | value
#pragma once

#include <string_view>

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

enum attribute_id : std::uint16_t {
    id_association_state = 0x1002,
    id_authentication_type = 0x1003,
    id_authentication_types = 0x1004,
    id_authenticator = 0x1005,
    id_config_methods = 0x1008,
    id_config_error = 0x1009,
    id_connection_types = 0x100D,
    id_credential = 0x100E,
    id_encryption_type = 0x100F,
    id_encryption_types = 0x1010,
    id_device_name = 0x1011,
    id_password_id = 0x1012,
    id_guest_hash_1 = 0x1014,
    id_guest_hash_2 = 0x1015,
    id_guest_secret_1 = 0x1016,
    id_guest_secret_2 = 0x1017,
    id_encrypted_settings = 0x1018,
    id_guest_nonce = 0x101A,
    id_key_wrap_authenticator = 0x101E,
    id_mac_address = 0x1020,
    id_manufacturer = 0x1021,
    id_message_type = 0x1022,
    id_model_name = 0x1023,
    id_model_number = 0x1024,
    id_network_index = 0x1026,
    id_network_key = 0x1027,
    id_os_version = 0x102D,
    id_public_key = 0x1032,
    id_registrar_nonce = 0x1039,
    id_response_type = 0x103B,
    id_bands = 0x103C,
    id_registrar_hash_1 = 0x103D,
    id_registrar_hash_2 = 0x103E,
    id_registrar_secret_1 = 0x103F,
    id_registrar_secret_2 = 0x1040,
    id_is_selected = 0x1041,
    id_serial_number = 0x1042,
    id_state = 0x1044,
    id_network_name = 0x1045,
    id_uuid = 0x1047,
    id_registrar_uuid = 0x1048,
    id_vendor_extension = 0x1049,
    id_version = 0x104A,
    id_selected_methods = 0x1053,
    id_device_type = 0x1054,
};

// Values of id_password_id.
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
