// exchange.h: what both sides of a WPS registration compute: the keys that they agree on, the proof
// that both know the PIN, and the settings that only they can read.
//
// In names, "e" is the enrollee and "r" the registrar. The functions that return int give 0, or -1
// when something is missing or wrong. None of them logs a key or a PIN.
#pragma once

#include "common/network/wifi/keys/crypto.h"
#include "common/network/wps/attributes.h"

using wps_uuid = std::array<std::uint8_t, 16>;
using wps_nonce = std::array<std::uint8_t, 16>;

struct wps_exchange {
    bool is_registrar = false;
    std::array<std::uint8_t, 6> enrollee_mac{};
    wps_nonce enrollee_nonce{}, registrar_nonce{};

    // Diffie-Hellman: the private value goes when the keys have been made.
    std::vector<std::uint8_t> private_key, own_public_key;
    std::vector<std::uint8_t> pke, pkr;  // both public keys, as they were sent

    // What wps_exchange_keys_from_dh() makes: for authenticators, for further keys (which the
    // printer doesn't need), and for settings.
    crypto_sha256_digest auth_key{}, emsk{};
    crypto_key key_wrap_key{};

    crypto_key psk1{}, psk2{};                 // of each half of the PIN
    wps_nonce snonce1{}, snonce2{};            // our own secrets
    crypto_sha256_digest hash1{}, hash2{};     // what the other side has committed itself to
    std::vector<std::uint8_t> last_message{};  // each authenticator covers it too
};

// Makes a new key pair. With `private_key` set already, it makes only the public one.
void dh5_init(wps_exchange &exchange);
// Makes the keys of the exchange once the other side's public key, both nonces and the enrollee's
// address are known.
int wps_exchange_keys_from_dh(wps_exchange &exchange);
// Fills `out` with keys that are derived from one key.
void wps_key_expand(byte_span key, std::string_view label, std::span<std::uint8_t> out);
// Makes psk1 and psk2 of the PIN. The auth_key comes first.
void wps_device_password_psks(wps_exchange &exchange, std::string_view password);

// Draws both secrets, and puts the hashes into message 3 or 4.
void wps_put_hashes(wps_exchange &exchange, wps_message &message);
// Checks the other side's secret, which proves that it knows this half of the PIN: 1 or 2.
int wps_check_secret(const wps_exchange &exchange, unsigned half, byte_span secret);

// Puts the settings with their own authenticator, enciphered, into a message.
void wps_seal_encrypted_settings(const wps_exchange &exchange, wps_message &message,
                                 wps_message settings);
// Deciphers the settings into `storage`, which `settings` borrows, and checks their authenticator.
int wps_open_encrypted_settings(const wps_exchange &exchange, byte_span value,
                                std::vector<std::uint8_t> &storage, wps_parse_attr &settings);

// The authenticator must be a message's last attribute. It covers the message before, too.
void wps_put_authenticator(const wps_exchange &exchange, wps_message &message);
int wps_process_authenticator(const wps_exchange &exchange, const wps_parse_attr &attributes,
                              byte_span message);

// The same address always gives the same UUID.
wps_uuid wps_uuid_from_mac(byte_span mac);
