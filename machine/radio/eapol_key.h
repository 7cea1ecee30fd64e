// eapol_key.h: the frames of the handshakes of WPA and WPA2, and the keys that these agree on.
//
//     version (1) | type (1) | size (2) | descriptor (1) | information (2) | key size (2)
//         | replay counter (8) | nonce (32) | IV (16) | receive counter (8) | 0 (8) | MIC (16)
//         | data size (2) | data
//
// Its numbers have their most significant byte first.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "machine/radio/link_cipher.h"

namespace machine {

// How every EAPOL frame begins, behind its Ethernet header: version, type, size (2).
constexpr std::uint8_t eapol_version = 1;
enum eapol_packet_type : std::uint8_t {
    eapol_type_eap = 0,
    eapol_type_start = 1,
    eapol_type_key = 3,
};
constexpr std::size_t eapol_header_size = 4;

// The bits of `information`.
enum eapol_information : std::uint16_t {
    eapol_ciphers_mask = 0x0007,  // one of the next two
    eapol_md5_rc4 = 1,
    eapol_sha1_aes = 2,
    eapol_pairwise = 0x0008,
    eapol_install = 0x0040,
    eapol_ack = 0x0080,
    eapol_mic = 0x0100,
    eapol_secure = 0x0200,
    eapol_error = 0x0400,
    eapol_request = 0x0800,
    eapol_encrypted = 0x1000,
};
constexpr unsigned eapol_key_id_shift = 4;  // a group key's id is in `information` too, in WPA only

constexpr unsigned pairwise_key_id = 0;

constexpr std::size_t key_nonce_size = 32;
constexpr std::size_t network_key_size = 32;
using key_nonce = std::array<std::uint8_t, key_nonce_size>;

// What an EAPOL-Key frame says: a message of a handshake.
struct eapol_key {
    static constexpr std::uint8_t wpa2_descriptor = 2, wpa_descriptor = 254;

    std::uint8_t descriptor = wpa2_descriptor;
    std::uint16_t information = 0;
    std::uint16_t key_size = 0;
    std::uint64_t replay_counter = 0;
    key_nonce nonce{};
    std::array<std::uint8_t, 16> iv{};
    bytes data;  // encrypted if `information` says so; WPA's group keys always are
};

// What both ends of a handshake know before it.
struct handshake_terms {
    mac_address access_point, station;
    bool is_wpa2 = true;
    cipher_suite pairwise = cipher_suite::ccmp, group = cipher_suite::ccmp;
    // The RSN or WPA elements, whole: that of the beacons, and that of the association request.
    bytes access_point_element, station_element;

    // A message with the descriptor, ciphers and key size that go with these.
    eapol_key blank_message() const;
};

// The keys of one connection.
struct pairwise_keys {
    std::array<std::uint8_t, 16> confirmation, encryption;  // KCK and KEK, for the handshake itself
    std::array<std::uint8_t, 32> link;  // as the access point's link_cipher takes it
};

// The PMK: what the passphrase gives for a network of this name, 32 bytes. 64 hexadecimal digits
// are the key itself.
bytes network_key(std::string_view passphrase, std::string_view name);
pairwise_keys derive_keys(frame_view network_key, const mac_address &access_point,
                          const mac_address &station, const key_nonce &access_point_nonce,
                          const key_nonce &station_nonce);
key_nonce random_nonce();
// The link key for the station's end: TKIP's two MIC keys change places.
bytes reversed_link_key(frame_view key);

// Reads an EAPOL-Key frame with its Ethernet header. Nothing when it is another frame, or damaged.
std::optional<eapol_key> read_eapol_key(frame_view ethernet);
// Adds the MIC if the information says that there is one.
frame write_eapol_key(const mac_address &to, const mac_address &from, const eapol_key &key,
                      const pairwise_keys &keys);
// False for a frame without a MIC, too.
bool mic_is_right(frame_view ethernet, const pairwise_keys &keys);

// Encrypts `key.data` with the cipher that its information names.
void encrypt_key_data(eapol_key &key, const pairwise_keys &keys);
// Returns it decrypted. Nothing when it was damaged, which only AES notices.
std::optional<bytes> decrypt_key_data(const eapol_key &key, const pairwise_keys &keys);

struct group_key {
    cipher_suite suite;
    unsigned key_id;
    bytes key;
};

// In WPA2 a group key stands in a vendor element.
void append_group_key(bytes &data, const group_key &group);
// `data` is decrypted already. Nothing when it has no such element.
std::optional<group_key> read_group_key(frame_view data, cipher_suite suite);

}  // namespace machine
