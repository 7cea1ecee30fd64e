// security_elements.h: what a network demands of its guests, in the elements RSN (WPA2) and WPA.
//
//     id, length | [OUI 00:50:F2, type 1: WPA only] | version 1 (2)
//         | group suite (4) | count (2), pairwise suites (4 each) | count (2), key managements
//         | RSN only: capabilities (2) | count (2), PMKIDs (16 each) | group management suite (4)
//
// A suite is an OUI and a number: 00:0F:AC for RSN, 00:50:F2 for WPA.
#pragma once

#include <optional>

#include "common/base/bytes/byte_writer.h"

// Sets of these are ORed.
enum wifi_cipher : std::uint32_t {
    WIFI_CIPHER_NONE = 1,  // among an element's pairwise suites: the group's cipher
    WIFI_CIPHER_WEP40 = 2,
    WIFI_CIPHER_WEP104 = 4,
    WIFI_CIPHER_TKIP = 8,
    WIFI_CIPHER_CCMP = 16,
};
enum wifi_key_mgmt : std::uint32_t {
    WIFI_KEY_MGMT_8021X = 1,
    WIFI_KEY_MGMT_PSK = 2,
    WIFI_KEY_MGMT_NONE = 4,       // open
    WIFI_KEY_MGMT_WPA_NONE = 16,  // WPA in an ad hoc network, without a handshake
    WIFI_KEY_MGMT_WEP = 1024,
};
enum wifi_protocol : std::uint32_t { WIFI_PROTOCOL_WPA = 1, WIFI_PROTOCOL_RSN = 2 };

struct wifi_security {
    std::uint32_t protocol = 0;                // a wifi_protocol
    std::uint32_t group = 0;                   // a wifi_cipher
    std::uint32_t pairwise = 0, key_mgmt = 0;  // sets
    std::uint16_t capabilities = 0;
    byte_span pmkids = {};  // 16 bytes each
};

// The whole element, with its id and length. Unknown suites are left out of the sets. What is
// missing at the end has the standard's defaults. Nothing for a malformed element.
std::optional<wifi_security> wifi_read_security_element(byte_span element);
// Writes the whole element. Writes nothing and returns false when the group cipher, all pairwise
// ciphers or all key managements lack a suite.
bool wifi_write_security_element(byte_writer &out, const wifi_security &security);

// The selector of one cipher, with its OUI first. 0 when it has none.
std::uint32_t wifi_cipher_suite(std::uint32_t protocol, std::uint32_t cipher);
