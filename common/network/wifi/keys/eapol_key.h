// eapol_key.h: the frames of the handshakes of WPA and WPA2, and the keys that these agree on.
//
//     version (1) | 3 (1) | length (2) | descriptor (1) | information (2) | key length (2)
//         | replay counter (8) | nonce (32) | IV (16) | receive counter (8) | 0 (8) | MIC (16)
//         | data length (2) | data
//
// Numbers have their most significant byte first. The Ethernet header isn't part of it.
#pragma once

#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/frames/security_elements.h"
#include "common/network/wifi/keys/crypto.h"

enum eapol_type : std::uint8_t { EAPOL_EAP = 0, EAPOL_START = 1, EAPOL_KEY = 3 };

constexpr std::uint8_t eapol_default_version = 1;  // of the protocol: 802.1X-2001

enum eapol_key_info : std::uint16_t {
    EAPOL_VERSION_MASK = 0x0007,
    EAPOL_VERSION_RC4 = 1,  // with HMAC-MD5
    EAPOL_VERSION_AES = 2,  // with HMAC-SHA1
    EAPOL_PAIRWISE = 0x0008,
    EAPOL_INDEX_MASK = 0x0030,  // of a group key, in WPA
    EAPOL_INDEX_SHIFT = 4,
    EAPOL_INSTALL = 0x0040,
    EAPOL_ACK = 0x0080,
    EAPOL_MIC = 0x0100,
    EAPOL_SECURE = 0x0200,
    EAPOL_ERROR = 0x0400,
    EAPOL_REQUEST = 0x0800,
    EAPOL_ENCRYPTED = 0x1000,
    EAPOL_SMK = 0x2000,
};

using eapol_nonce = std::array<std::uint8_t, 32>;

struct eapol_key_frame {
    static constexpr std::uint8_t rsn = 2, wpa = 254;

    std::uint8_t descriptor = rsn;
    std::uint16_t info = 0;  // of eapol_key_info
    std::uint16_t key_length = 0;
    std::uint64_t replay_counter = 0;
    eapol_nonce nonce{};
    std::array<std::uint8_t, 16> iv{};
    std::array<std::uint8_t, 8> rsc{};  // the receive counter
    std::vector<std::uint8_t> data;

    unsigned version() const { return info & EAPOL_VERSION_MASK; }
    bool has(std::uint16_t bits) const { return (info & bits) == bits; }
};

// The keys of one connection.
struct eapol_ptk {
    crypto_key kck{}, kek{};            // for MICs, and for key data
    std::array<std::uint8_t, 32> tk{};  // for data: CCMP takes 16 bytes; TKIP has two MIC keys
                                        // behind them, the access point's sending one first
};

// The smaller address and nonce go first, whoever calls.
eapol_ptk eapol_derive_ptk(byte_span psk, const wifi_address &one, const wifi_address &other,
                           const eapol_nonce &one_nonce, const eapol_nonce &other_nonce);
// A TKIP key for the other end: sending and receiving are exchanged.
void eapol_swap_mic_keys(std::span<std::uint8_t, 32> key);

// Nothing when it isn't an EAPOL-Key frame, or a damaged one. Bytes after its length are ignored.
std::optional<eapol_key_frame> eapol_read_key(byte_span eapol);
// Whether the frame's MIC was made with these keys. False for a damaged frame too.
bool eapol_mic_is_right(byte_span eapol, const eapol_ptk &ptk);
// Adds the MIC if the information says that there is one.
std::vector<std::uint8_t> eapol_write_key(const eapol_key_frame &frame, const eapol_ptk &ptk,
                                          std::uint8_t protocol_version = eapol_default_version);

// Encrypt and decrypt the key data, by the method of the frame's version: RC4, which needs a new IV
// in each frame, or AES, which pads the data where needed. Decrypting returns false for data that
// was tampered with, which only AES notices.
bool eapol_encrypt_data(eapol_key_frame &frame, const eapol_ptk &ptk);
bool eapol_decrypt_data(eapol_key_frame &frame, const eapol_ptk &ptk);

// What stands in key data. Elements are whole, with id and length.
struct eapol_key_data {
    byte_span wpa, rsn;
    byte_span gtk;            // RSN: flags (1) | 0 (1) | key
    bool is_damaged = false;  // an element runs past the end; those before it are here
};
eapol_key_data eapol_read_data(byte_span data);
// Appends the element in which RSN has the group key. `index` is 0 to 3.
void eapol_write_gtk(std::vector<std::uint8_t> &data, unsigned index, byte_span key);

struct eapol_group_key {
    std::uint8_t index;  // 0 to 3
    bool transmit;       // ignored: the printer sends with its pairwise key
    std::vector<std::uint8_t> key;
};
// From decrypted key data: in WPA they are the key, in RSN it is an element. Nothing when there is
// none, or one that doesn't fit the group cipher.
std::optional<eapol_group_key> eapol_read_group_key(const eapol_key_frame &frame,
                                                    const wifi_security &suites);

// The best suites that the network's element offers to stations with a passphrase, one of each.
// Nothing when there are none that the printer can use, or the element is damaged.
std::optional<wifi_security> eapol_choose_suites(byte_span element);
// Whether a station with these suites reads frames of this version.
bool eapol_version_fits(const eapol_key_frame &frame, const wifi_security &suites);
// Message 3 repeats the elements of the beacons, whole. False when the beacons were changed on
// their way, to make the station take a weaker cipher.
bool eapol_elements_match(const eapol_key_data &data, byte_span beacon_wpa, byte_span beacon_rsn);

// In bytes. `cipher` is a wifi_cipher; 0 for one that has no key, or an unknown one.
std::size_t eapol_key_length(std::uint32_t cipher);

// An EAPOL frame of any type, around its body.
std::vector<std::uint8_t> eapol_write(eapol_type type, byte_span body,
                                      std::uint8_t protocol_version = eapol_default_version);
