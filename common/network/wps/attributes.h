// attributes.h: the attributes of which the messages and elements of Wi-Fi Protected Setup consist.
//
//     number (2) | length (2) | value, most significant byte first
#pragma once

#include <array>
#include <vector>

#include "common/base/bytes/byte_reader.h"
#include "common/network/wps/attribute_ids.h"

// Values of WPS_MSG_TYPE. The enrollee sends M1, M3, M5 and M7, the registrar the others up to M8.
enum wps_msg_type : std::uint8_t {
    WPS_M1 = 4,
    WPS_M2 = 5,
    WPS_M2D = 6,  // in place of M2: the registrar can't serve this enrollee
    WPS_M3 = 7,
    WPS_M4 = 8,
    WPS_M5 = 9,
    WPS_M6 = 10,
    WPS_M7 = 11,
    WPS_M8 = 12,
    WPS_WSC_ACK = 13,
    WPS_WSC_NACK = 14,
    WPS_WSC_DONE = 15,
};

// Values of other attributes.
constexpr std::uint8_t wps_version = 0x10;  // also of version 2, which put_wfa_ext() tells
constexpr std::uint8_t wps_not_configured = 1, wps_configured = 2;  // of WPS_STATE
// Of WPS_REQUEST_TYPE and WPS_RESPONSE_TYPE. With a query, an enrollee doesn't register yet.
constexpr std::uint8_t wps_enrollee_query = 0, wps_enrollee_request = 1;
constexpr std::uint8_t wps_enrollee_response = 0, wps_access_point_response = 3;
constexpr std::uint8_t wps_band_2_4_ghz = 1;                         // of WPS_RF_BANDS
constexpr std::uint16_t wps_not_associated = 0, wps_associated = 1;  // of WPS_ASSOC_STATE
// Bits of WPS_CONFIG_METHODS. The virtual and physical ones include the older bit of their kind.
enum wps_config_method : std::uint16_t {
    WPS_METHOD_BUTTON = 0x0080,
    WPS_METHOD_KEYPAD = 0x0100,
    WPS_METHOD_VIRTUAL_BUTTON = 0x0280,
    WPS_METHOD_PHYSICAL_BUTTON = 0x0480,
    WPS_METHOD_VIRTUAL_DISPLAY = 0x2008,
    WPS_METHOD_PHYSICAL_DISPLAY = 0x4008,
};
// Values of WPS_DEV_PASSWORD_ID: how the password of a registration came about.
enum wps_password_id : std::uint16_t {
    WPS_PASSWORD_PIN = 0,
    WPS_PASSWORD_USER = 1,
    WPS_PASSWORD_MACHINE = 2,
    WPS_PASSWORD_BUTTON = 4,
    WPS_PASSWORD_REGISTRAR = 5,
};
// Values of WPS_PRIMARY_DEV_TYPE: a category, the Wi-Fi Alliance's OUI, and a type within the
// category.
constexpr std::array<std::uint8_t, 8> wps_printer_type{0, 3, 0x00, 0x50, 0xF2, 0x04, 0, 5},
    wps_access_point_type{0, 6, 0x00, 0x50, 0xF2, 0x04, 0, 1};

constexpr std::uint32_t wps_wfa_vendor = 0x00372A;  // the Wi-Fi Alliance, in WPS_VENDOR_EXT and EAP
// The OUI and type with which the body of a vendor element of 802.11 begins. Attributes follow.
constexpr std::size_t wps_vendor_size = 4;

constexpr std::size_t wps_most_credentials = 5;  // in a message; further ones are left out

// A message that was read. It borrows the bytes.
class wps_parse_attr {
public:
    // The value; without the attribute it is empty and has() is false.
    byte_span operator[](wps_attribute id) const;
    bool has(wps_attribute id) const { return (*this)[id].data() != nullptr; }
    // For values of up to four bytes; 0 without the attribute.
    std::uint32_t number(wps_attribute id) const;
    // The values of WPS_CREDENTIAL, each a message of its own: wps_most_credentials at most.
    const std::vector<byte_span> &credentials() const { return credentials_; }

private:
    friend int wps_parse_msg(byte_span message, wps_parse_attr &attributes);

    struct entry {
        std::uint16_t id;
        byte_span value;
    };
    std::vector<entry> entries_;
    std::vector<byte_span> credentials_;
};

// Returns 0, or -1 for a message that breaks off or has an attribute of a wrong length. What isn't
// known is skipped.
int wps_parse_msg(byte_span message, wps_parse_attr &attributes);

// Subelements of the Wi-Fi Alliance's extension: number (1) | length (1) | value.
enum wps_wfa_subelement : std::uint8_t {
    WPS_WFA_VERSION2 = 0,
    WPS_WFA_AUTHORIZED_MACS = 1,
    WPS_WFA_KEY_SHAREABLE = 2,
    WPS_WFA_REQUEST_TO_ENROLL = 3,
    WPS_WFA_SETTINGS_DELAY = 4,
    WPS_WFA_REGISTRAR_METHODS = 5,
};
constexpr std::uint8_t wps_request_to_enroll[] = {WPS_WFA_REQUEST_TO_ENROLL, 1, 1};

// A message that is written. Each put appends an attribute.
class wps_message {
public:
    void put(wps_attribute id, byte_span value);
    // Empty texts go as a blank.
    void put_text(wps_attribute id, std::string_view text);
    void put_u8(wps_attribute id, std::uint8_t value) { put(id, {&value, 1}); }
    void put_u16(wps_attribute id, std::uint16_t value);
    void put_u32(wps_attribute id, std::uint32_t value);
    // Tells that this is version 2 of the protocol, and whatever the subelements say.
    void put_wfa_ext(byte_span subelements = {});

    byte_span bytes() const { return bytes_; }
    bool empty() const { return bytes_.empty(); }

private:
    std::vector<std::uint8_t> bytes_;
};

// Cuts attributes into as many vendor elements of 802.11 as they need.
std::vector<std::uint8_t> wps_ie_wrap(byte_span attributes);
// The same for what an access point says while its registrar waits. Adds that any guest may
// register: some computers look for that before they come with a PIN.
std::vector<std::uint8_t> wps_ie_wrap_registrar(wps_message attributes);
