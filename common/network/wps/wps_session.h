// wps_session.h: one registration by Wi-Fi Protected Setup, seen from either side.
//
//     enrollee            M1 →     ← M2   M3 →     ← M4   M5 →     ← M6   M7 →     ← M8   Done →
//                         who am I        I know the PIN's   first half   second half   the network
//
// A session takes only the next message of this dialogue. Both sides are driven alike: hand over
// what has come, then send what next_message() gives. An enrollee begins with next_message(). A
// registrar begins with the state WPS_R_WAIT_M1, `exchange.is_registrar` and dh5_init().
#pragma once

#include <string>

#include "common/network/wps/exchange.h"

// WPS_E_ is an enrollee's state, WPS_R_ a registrar's. The log shows the numbers.
enum wps_protocol_state : std::uint8_t {
    WPS_E_SEND_M1 = 0,
    WPS_E_WAIT_M2 = 1,
    WPS_E_SEND_M3 = 2,
    WPS_E_WAIT_M4 = 3,
    WPS_E_SEND_M5 = 4,
    WPS_E_WAIT_M6 = 5,
    WPS_E_SEND_M7 = 6,
    WPS_E_WAIT_M8 = 7,
    WPS_E_GOT_M2D = 8,
    WPS_E_SEND_DONE = 9,
    WPS_E_FINISHED = 11,
    WPS_SEND_NACK = 12,
    WPS_R_WAIT_M1 = 13,
    WPS_R_SEND_M2 = 14,
    WPS_R_WAIT_M3 = 15,
    WPS_R_SEND_M4 = 16,
    WPS_R_WAIT_M5 = 17,
    WPS_R_SEND_M6 = 18,
    WPS_R_WAIT_M7 = 19,
    WPS_R_SEND_M8 = 20,
    WPS_R_DONE = 21,
    WPS_R_SEND_M2D = 22,
    WPS_R_WAIT_M2D_ACK = 23,
};

enum wps_op_code : std::uint8_t {
    WSC_OP_START = 1,
    WSC_OP_ACK = 2,
    WSC_OP_NACK = 3,
    WSC_OP_MSG = 4,
    WSC_OP_DONE = 5,
    WSC_OP_FRAG_ACK = 6,
};

enum wps_result : std::uint8_t {
    WPS_RESULT_DONE,      // a registrar's: the enrollee has the network
    WPS_RESULT_CONTINUE,  // next_message() has the answer, which may be a refusal
    WPS_RESULT_FAILURE,   // the message is ignored, or the enrollee has given up
};

// Sets of these are in WPS_AUTH_TYPE and WPS_AUTH_TYPE_FLAGS.
enum : std::uint16_t {
    WPS_AUTH_OPEN = 1,
    WPS_AUTH_WPA = 2,
    WPS_AUTH_SHARED = 4,
    WPS_AUTH_WPA2 = 32
};
// Sets of these are in WPS_ENCR_TYPE and WPS_ENCR_TYPE_FLAGS.
enum : std::uint16_t { WPS_ENCR_NONE = 1, WPS_ENCR_WEP = 2, WPS_ENCR_TKIP = 4, WPS_ENCR_AES = 8 };
// Values of WPS_CONFIG_ERROR.
enum : std::uint16_t { WPS_ERROR_NONE = 0, WPS_ERROR_PASSWORD = 18 };

constexpr std::string_view wps_button_password = "00000000";  // the PIN of a pushed button
constexpr std::size_t wps_pin_digits = 8;
constexpr std::uint32_t wps_os_version_mark = 0x80000000;

struct wps_device_data {
    std::string_view device_name, manufacturer, model_name, model_number, serial_number;
    std::array<std::uint8_t, 8> type;  // such as wps_printer_type
    std::uint32_t os_version;          // messages carry it with wps_os_version_mark
    std::uint16_t config_methods;      // a set of wps_config_method
    std::uint16_t auth_types = WPS_AUTH_OPEN | WPS_AUTH_WPA | WPS_AUTH_WPA2,
                  encr_types = WPS_ENCR_NONE | WPS_ENCR_TKIP | WPS_ENCR_AES;
    std::uint16_t association_state = wps_not_associated;
    // Otherwise it speaks version 1, which has no extension of the Wi-Fi Alliance.
    bool has_version2 = true;
    // Tells Windows that the printer which it finds in the network is the one that registered.
    bool has_transport_uuid = false;
};

struct wps_credential {
    std::string ssid, key;  // the passphrase, or the WEP key
    std::uint16_t auth_type = 0, encr_type = 0;
    std::uint8_t key_index = 1;              // 1 to 4, for WEP
    std::array<std::uint8_t, 6> mac_addr{};  // the enrollee's, as the registrar repeats it
};

struct wps_session {
    const wps_device_data *device;
    wps_uuid uuid{};
    std::string password;  // the PIN
    std::uint16_t password_id = WPS_PASSWORD_PIN;

    wps_exchange exchange;
    wps_protocol_state state = WPS_E_SEND_M1;
    std::uint16_t config_error = WPS_ERROR_NONE;

    // A registrar's: it has sent message 6, from which the PIN can be computed, and no right
    // message 7 has proved that the enrollee knew it before.
    bool is_pin_revealed = false;

    // Who the enrollee is, and how it calls itself. A registrar knows it after message 1.
    wps_uuid enrollee_uuid{};
    std::string enrollee_name{};

    // A registrar hands it out; an enrollee has it once its state is WPS_E_SEND_DONE.
    wps_credential network;
    // What an enrollee has learnt in all, `network` last: some routers have a network in each band.
    std::vector<wps_credential> networks{};
};

struct wps_outgoing {
    wps_op_code op_code = WSC_OP_MSG;
    wps_message message;  // empty when there is nothing to say
};

wps_outgoing wps_enrollee_next_message(wps_session &session);
wps_result wps_enrollee_handle_message(wps_session &session, wps_op_code op_code,
                                       byte_span message);

wps_outgoing wps_registrar_next_message(wps_session &session);
wps_result wps_registrar_handle_message(wps_session &session, wps_op_code op_code,
                                        byte_span message);

// --- what both sides write and check

void wps_put_header(wps_message &message, wps_msg_type type);
// What each side can do, from its types of security to its device's name.
void wps_put_abilities(const wps_session &session, wps_message &message);
wps_outgoing wps_build_ack_msg(const wps_session &session);
wps_outgoing wps_build_nack_msg(const wps_session &session);
void wps_build_device_attrs(const wps_device_data &device, wps_message &message);
// The extension that tells version 2, if the device speaks that.
void wps_put_version2(const wps_session &session, wps_message &message);
// Whether an attribute is there and has this value.
bool wps_matches(const wps_parse_attr &attributes, wps_attribute id, byte_span value);
// For the next authenticator, which covers it.
void wps_keep_last_message(wps_session &session, byte_span message);
