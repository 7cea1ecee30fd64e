/*
 * Turns two Diffie-Hellman keys and a PIN into the keys, hashes and authenticators of a WPS
 * registration. Its functions share one wps_exchange, which the caller carries from message to
 * message. dh5_init() comes first, then wps_exchange_keys_from_dh(), which fills auth_key and
 * key_wrap_key; the PSKs, hashes, authenticators and encrypted settings depend on these. The
 * caller keeps last_message, hash1 and hash2 up to date, since nothing here writes them.
 * wps_uuid_from_mac() stands apart and needs no exchange.
 */
#include "common/network/wps/exchange.h"

#include <openssl/bn.h>

#include <algorithm>
#include <memory>

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/assert.h"
#include "common/network/wifi/wifi_log.h"

namespace {

using bytes = std::vector<std::uint8_t>;

// The bytes of a number in the 1536-bit group: 1536 / 8 = 192.
constexpr std::size_t dh_size = 192;
// An authenticator is the last attribute of its message. An attribute has a header of 4 bytes.
constexpr std::size_t authenticator_size = 8, authenticator_attribute = 4 + authenticator_size;

// Numbers are wiped before they are freed, because some of them hold the private value or the
// shared secret.
struct bn_free {
    void operator()(BIGNUM *number) const { BN_clear_free(number); }
    void operator()(BN_CTX *context) const { BN_CTX_free(context); }
};
using number = std::unique_ptr<BIGNUM, bn_free>;

number number_of(byte_span data)
{
    return number{BN_bin2bn(data.data(), static_cast<int>(data.size()), nullptr)};
}

// `base` to the power of `exponent`, in the 1536-bit group of RFC 3526, with leading zeros.
bytes crypto_mod_exp(const number &base, byte_span exponent)
{
    number prime{BN_get_rfc3526_prime_1536(nullptr)}, power = number_of(exponent), result{BN_new()};
    std::unique_ptr<BN_CTX, bn_free> context{BN_CTX_new()};
    DBG_ASSERT(base && prime && power && result && context);
    // The exponent is our private value. The flag makes BN_mod_exp() take its constant-time path,
    // so it has to be set before the call.
    BN_set_flags(power.get(), BN_FLG_CONSTTIME);
    bytes out(dh_size);
    // BN_bn2binpad() fills up with zeros in front. About one result in 256 begins with a zero
    // byte; without it the hash of the shared secret would differ from the other side's.
    bool is_done =
        BN_mod_exp(result.get(), base.get(), power.get(), prime.get(), context.get()) == 1 &&
        BN_bn2binpad(result.get(), out.data(), dh_size) == dh_size;
    DBG_ASSERT(is_done);
    return out;
}

// 0, 1 and the prime less 1 would give a secret that everybody knows.
bool is_sound(const number &public_key)
{
    // Starts as the prime and becomes the prime less 1. Both comparisons are strict, so 2 up to
    // the prime less 2 pass, and a 192-byte number above the prime fails too.
    number limit{BN_get_rfc3526_prime_1536(nullptr)};
    return BN_sub_word(limit.get(), 1) == 1 && BN_cmp(public_key.get(), BN_value_one()) > 0 &&
           BN_cmp(public_key.get(), limit.get()) < 0;
}

bytes join(std::initializer_list<byte_span> parts)
{
    bytes all;
    for (byte_span part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

// The enrollee's public key stands before the registrar's whoever computes this, so both sides get
// the same hash. Both keys go in byte for byte, so a leading zero counts.
crypto_sha256_digest hash_of(const wps_exchange &exchange, byte_span secret, const crypto_key &psk)
{
    return crypto_hmac_sha256(exchange.auth_key, join({secret, psk, exchange.pke, exchange.pkr}));
}

crypto_sha256_digest authenticator_of(const wps_exchange &exchange, byte_span message)
{
    return crypto_hmac_sha256(exchange.auth_key, join({exchange.last_message, message}));
}

// Cuts the copied bytes off the front of `from`, so that calls in a row read one field after
// another. `from` must still have `Size` bytes.
template <std::size_t Size>
void take(byte_span &from, std::array<std::uint8_t, Size> &to)
{
    std::ranges::copy(from.first(Size), to.begin());
    from = from.subspan(Size);
}

}  // namespace

void dh5_init(wps_exchange &exchange)
{
    // A private value that is set already stays, which lets a known exchange be repeated.
    if (exchange.private_key.empty()) {
        exchange.private_key.resize(dh_size);
        crypto_random(exchange.private_key);
    }
    constexpr std::uint8_t generator[] = {2};
    exchange.own_public_key = crypto_mod_exp(number_of(generator), exchange.private_key);
    (exchange.is_registrar ? exchange.pkr : exchange.pke) = exchange.own_public_key;
}

// A failure leaves the exchange as it was. Success uses up the private value, so a second call
// gives -1 until dh5_init() has made a new pair.
int wps_exchange_keys_from_dh(wps_exchange &exchange)
{
    const bytes &peer = exchange.is_registrar ? exchange.pke : exchange.pkr;
    if (exchange.private_key.empty())
        return -1;
    if (peer.empty() || peer.size() > dh_size) {
        WIFI_LOG(LOG_INFO, "WPS: Peer DH public key not available\n");
        return -1;
    }
    number peer_key = number_of(peer);
    if (!is_sound(peer_key)) {
        WIFI_LOG(LOG_INFO, "WPS: Failed to derive DH shared key\n");
        return -1;
    }
    // The hash covers all 192 bytes of the shared number, including zeros in front.
    crypto_sha256_digest dh_key = crypto_sha256(crypto_mod_exp(peer_key, exchange.private_key));
    exchange.private_key.clear();
    WIFI_LOG(LOG_INFO, "WPS: DH shared key\n");
    crypto_sha256_digest kdk = crypto_hmac_sha256(
        dh_key, join({exchange.enrollee_nonce, exchange.enrollee_mac, exchange.registrar_nonce}));
    // 80 bytes are 32 for auth_key, 16 for key_wrap_key and 32 for emsk. The order of the take()
    // calls below decides which bytes become which key.
    std::array<std::uint8_t, 80> keys;  // the three below, one after another
    wps_key_expand(kdk, "Wi-Fi Easy and Secure Key Derivation", keys);
    byte_span rest{keys};
    take(rest, exchange.auth_key);
    take(rest, exchange.key_wrap_key);
    take(rest, exchange.emsk);
    return 0;
}

void wps_key_expand(byte_span key, std::string_view label, std::span<std::uint8_t> out)
{
    // Each block is the HMAC of: number of the block (4) | label | length of all keys in bits (4).
    const auto bits = static_cast<std::uint32_t>(8 * out.size());
    // The length in bits is taken before the loop, which shrinks `out`; each block must name the
    // full length. For 80 bytes that is 640, and blocks 1, 2 and 3 give 32, 32 and 16 bytes.
    bytes text(4 + label.size() + 4);
    for (std::uint32_t i = 1; !out.empty(); ++i) {
        // A new writer begins at the front again, so each round overwrites the text of the last
        // one.
        byte_writer writer{text};
        writer.be32(i);
        writer.text(label);
        writer.be32(bits);
        crypto_sha256_digest block = crypto_hmac_sha256(key, text);
        std::size_t length = std::min(out.size(), block.size());
        std::copy_n(block.begin(), length, out.begin());
        out = out.subspan(length);
    }
}

void wps_device_password_psks(wps_exchange &exchange, std::string_view password)
{
    // With an odd length the first half gets the extra character: 8 digits split into 4 and 4, 5
    // into 3 and 2.
    std::size_t half = (password.size() + 1) / 2;
    auto psk_of = [&](std::string_view part, crypto_key &psk) {
        crypto_sha256_digest mac = crypto_hmac_sha256(exchange.auth_key, as_byte_span(part));
        std::copy_n(mac.begin(), psk.size(), psk.begin());
    };
    psk_of(password.substr(0, half), exchange.psk1);
    psk_of(password.substr(half), exchange.psk2);
}

// Needs the PSKs and both public keys. Only hashes go out here; the secrets stay in the exchange,
// because the other side can check the hashes only once it gets them later.
void wps_put_hashes(wps_exchange &exchange, wps_message &message)
{
    bool is_registrar = exchange.is_registrar;
    crypto_random(exchange.snonce1);
    crypto_random(exchange.snonce2);
    message.put(is_registrar ? WPS_R_HASH1 : WPS_E_HASH1,
                hash_of(exchange, exchange.snonce1, exchange.psk1));
    message.put(is_registrar ? WPS_R_HASH2 : WPS_E_HASH2,
                hash_of(exchange, exchange.snonce2, exchange.psk2));
}

// Repeats the other side's hash with our own PSK. It matches what was committed only if both sides
// used the same half of the PIN. Any `half` other than 1 counts as 2.
int wps_check_secret(const wps_exchange &exchange, unsigned half, byte_span secret)
{
    const crypto_key &psk = half == 1 ? exchange.psk1 : exchange.psk2;
    const crypto_sha256_digest &committed = half == 1 ? exchange.hash1 : exchange.hash2;
    return !secret.empty() && crypto_equal(hash_of(exchange, secret, psk), committed) ? 0 : -1;
}

// Takes the settings by value, since it appends to them. The authenticator is computed before it
// is appended, so it doesn't cover itself, and is then enciphered with the rest.
void wps_seal_encrypted_settings(const wps_exchange &exchange, wps_message &message,
                                 wps_message settings)
{
    crypto_sha256_digest mac = crypto_hmac_sha256(exchange.auth_key, settings.bytes());
    settings.put(WPS_KEY_WRAP_AUTH, byte_span{mac}.first(authenticator_size));
    crypto_key iv;
    crypto_random(iv);
    bytes text = crypto_cbc_encrypt(exchange.key_wrap_key, iv, settings.bytes());
    // The IV travels in the clear before the ciphertext, where wps_open_encrypted_settings() takes
    // it off again.
    message.put(WPS_ENCR_SETTINGS, join({iv, text}));
}

int wps_open_encrypted_settings(const wps_exchange &exchange, byte_span value, bytes &storage,
                                wps_parse_attr &settings)
{
    crypto_key iv;
    // The least is the IV and one block, 32 bytes. 40 bytes are refused as well, since 40 % 16
    // leaves 8.
    if (value.size() < 2 * iv.size() || value.size() % iv.size() != 0) {
        WIFI_LOG(LOG_INFO, "WPS: No Encrypted Settings received\n");
        return -1;
    }
    take(value, iv);
    std::optional<bytes> plain = crypto_cbc_decrypt(exchange.key_wrap_key, iv, value);
    if (!plain) {
        WIFI_LOG(LOG_INFO, "WPS: Invalid PKCS#5 v2.0 pad string\n");
        return -1;
    }
    // The text must reach `storage` before it is parsed, because `settings` points into it. The
    // caller keeps `storage` alive and unchanged as long as it reads `settings`.
    storage = std::move(*plain);
    if (wps_parse_msg(storage, settings) != 0)
        return -1;
    byte_span mac = settings[WPS_KEY_WRAP_AUTH];
    if (mac.empty()) {
        WIFI_LOG(LOG_INFO, "WPS: No KWA in decrypted attribute\n");
        return -1;
    }
    // The bytes that are covered are found by cutting off the end, which holds only if the
    // authenticator is there.
    if (mac.data() + mac.size() != storage.data() + storage.size()) {
        WIFI_LOG(LOG_INFO, "WPS: KWA not in the end of the decrypted attribute\n");
        return -1;
    }
    // Leaves out the 12 bytes of the authenticator's own attribute: 4 of header and 8 of value.
    byte_span covered = byte_span{storage}.first(storage.size() - authenticator_attribute);
    crypto_sha256_digest right = crypto_hmac_sha256(exchange.auth_key, covered);
    if (!crypto_equal(byte_span{right}.first(authenticator_size), mac)) {
        WIFI_LOG(LOG_INFO, "WPS: Invalid KWA\n");
        return -1;
    }
    return 0;
}

// Covers what `message` holds at this moment, so every other attribute must have been put before.
void wps_put_authenticator(const wps_exchange &exchange, wps_message &message)
{
    crypto_sha256_digest mac = authenticator_of(exchange, message.bytes());
    message.put(WPS_AUTHENTICATOR, byte_span{mac}.first(authenticator_size));
}

int wps_process_authenticator(const wps_exchange &exchange, const wps_parse_attr &attributes,
                              byte_span message)
{
    byte_span mac = attributes[WPS_AUTHENTICATOR];
    if (mac.empty()) {
        WIFI_LOG(LOG_INFO, "WPS: No Authenticator attribute included\n");
        return -1;
    }
    // The first message has none before it, so it can't be checked here.
    if (exchange.last_message.empty()) {
        WIFI_LOG(LOG_INFO, "WPS: Last message not available for validating authenticator\n");
        return -1;
    }
    byte_span covered = message.first(message.size() - authenticator_attribute);
    crypto_sha256_digest right = authenticator_of(exchange, covered);
    if (!crypto_equal(byte_span{right}.first(authenticator_size), mac)) {
        WIFI_LOG(LOG_INFO, "WPS: Incorrect Authenticator\n");
        return -1;
    }
    return 0;
}

wps_uuid wps_uuid_from_mac(byte_span mac)
{
    // In which all devices with Wi-Fi Protected Setup make their UUIDs.
    constexpr std::uint8_t name_space[] = {0x52, 0x64, 0x80, 0xF8, 0xC9, 0x9B, 0x4B, 0xE5,
                                           0xA6, 0x55, 0x58, 0xED, 0x5F, 0x5D, 0x60, 0x84};
    // SHA-1 gives 20 bytes, of which the UUID takes the first 16.
    crypto_sha1_digest digest = crypto_sha1(join({name_space, mac}));
    wps_uuid uuid;
    std::copy_n(digest.begin(), uuid.size(), uuid.begin());
    // A UUID of version 5, which is made from a name.
    uuid[6] = static_cast<std::uint8_t>((uuid[6] & 0x0F) | 0x50);
    // The two highest bits become 10, the usual variant of a UUID: 0xC7 turns into 0x87.
    uuid[8] = static_cast<std::uint8_t>((uuid[8] & 0x3F) | 0x80);
    return uuid;
}
