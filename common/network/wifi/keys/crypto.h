// crypto.h: the ciphers and digests of Wi-Fi security. libcrypto does the arithmetic.
//
// Any thread may call. Nothing here logs: what goes in and out is secret.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "common/base/bytes/byte_reader.h"

using crypto_key = std::array<std::uint8_t, 16>;
using crypto_md5_mac = std::array<std::uint8_t, 16>;
using crypto_sha1_digest = std::array<std::uint8_t, 20>;
using crypto_sha256_digest = std::array<std::uint8_t, 32>;

crypto_sha1_digest crypto_sha1(byte_span data);
crypto_sha256_digest crypto_sha256(byte_span data);
crypto_md5_mac crypto_hmac_md5(byte_span key, byte_span data);
crypto_sha1_digest crypto_hmac_sha1(byte_span key, byte_span data);
crypto_sha256_digest crypto_hmac_sha256(byte_span key, byte_span data);

// Takes the same time wherever they differ. Use it for MICs, hashes and authenticators.
bool crypto_equal(byte_span a, byte_span b);
// From the board's random numbers, so that tests repeat.
void crypto_random(std::span<std::uint8_t> out);

// The pseudo-random function of IEEE 802.11, which fills `out`.
void crypto_prf(byte_span key, std::string_view label, byte_span data, std::span<std::uint8_t> out);

// The pre-shared key that a passphrase gives in the network of this name. 64 hexadecimal digits are
// the key itself. It takes 6 ms.
using crypto_psk = std::array<std::uint8_t, 32>;
crypto_psk crypto_psk_of(std::string_view passphrase, byte_span ssid);

// AES key wrap (RFC 3394). It takes two or more whole blocks of 8 bytes, and adds one. Nothing for
// another size, or when the text was changed.
bool crypto_can_wrap(std::size_t size);
std::optional<std::vector<std::uint8_t>> crypto_wrap(const crypto_key &key, byte_span plain);
std::optional<std::vector<std::uint8_t>> crypto_unwrap(const crypto_key &key, byte_span wrapped);

// AES-128 in CBC mode, padded as PKCS #5 says.
std::vector<std::uint8_t> crypto_cbc_encrypt(const crypto_key &key, const crypto_key &iv,
                                             byte_span plain);
// Nothing when the padding is wrong.
std::optional<std::vector<std::uint8_t>> crypto_cbc_decrypt(const crypto_key &key,
                                                            const crypto_key &iv, byte_span text);

// Enciphers or deciphers in place, without the first 256 bytes of RC4's key stream.
void crypto_rc4_skip(byte_span key, std::span<std::uint8_t> data);
