// security.h: how a network is protected, and the RSN (WPA2) and WPA elements that say so.
#pragma once

#include <optional>
#include <string>

#include "machine/radio/link_cipher.h"

namespace machine {

struct network_security {
    enum class kind : std::uint8_t { open, wep, wpa, wpa2, wpa_and_wpa2 };

    kind type = kind::open;
    std::string passphrase;  // for WPA and WPA2: 8 to 63 characters, or 64 hexadecimal digits
    std::vector<cipher_suite> pairwise = {cipher_suite::ccmp};
    cipher_suite group = cipher_suite::ccmp;
    std::array<bytes, 4> wep_keys;  // 5 or 13 bytes each, or none
    unsigned wep_key_id = 0;        // of the key that the access point sends with

    bool has_wpa() const { return type == kind::wpa || type == kind::wpa_and_wpa2; }
    bool has_wpa2() const { return type == kind::wpa2 || type == kind::wpa_and_wpa2; }
    bool has_handshake() const { return has_wpa() || has_wpa2(); }
};

// What an RSN or a WPA element says.
struct security_element {
    bool is_wpa2 = true;
    cipher_suite group = cipher_suite::ccmp;
    std::vector<cipher_suite> pairwise = {cipher_suite::ccmp};  // when read, those known here
    bool has_passphrase = false;  // read from its key managements; what is written always has it
};

// The whole element, with its id and length.
bytes write_security_element(const security_element &element);
// The first such element among others, or nothing; RSN before WPA.
std::optional<security_element> read_security_element(frame_view elements);
// That element as it stands there, with id and length, or nothing.
bytes copy_security_element(frame_view elements, bool is_wpa2);

}  // namespace machine
