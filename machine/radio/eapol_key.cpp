#include "machine/radio/eapol_key.h"

#include <algorithm>

#define OPENSSL_SUPPRESS_DEPRECATED  // plain RC4, which the newer interface has in a plug-in only
#include <openssl/aes.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rc4.h>
#include <openssl/sha.h>

#include "common/base/bytes/byte_reader.h"
#include "machine/core/entropy.h"
#include "machine/radio/frames.h"

namespace machine {
namespace {

constexpr std::size_t fixed_size = 95;  // from the descriptor to the size of the data
// 77 bytes stand between the EAPOL header and the MIC.
constexpr std::size_t mic_offset = ethernet_header_size + eapol_header_size + 77;
constexpr std::size_t mic_size = 16;
constexpr std::size_t unused_size = 8 + 8;  // before the MIC: receive counter and zeros
constexpr std::uint16_t tkip_key_size = 32, ccmp_key_size = 16;
constexpr std::size_t skipped_key_stream = 256;  // RC4's first bytes are weak
constexpr std::size_t wrap_block = 8;
constexpr std::uint32_t group_key_element = 0x000FAC01;
constexpr unsigned passphrase_rounds = 4096;

bool uses_rc4(std::uint16_t information)
{
    return (information & eapol_ciphers_mask) == eapol_md5_rc4;
}

std::array<std::uint8_t, mic_size> mic_of(frame_view eapol, std::uint16_t information,
                                          const pairwise_keys &keys)
{
    std::uint8_t digest[EVP_MAX_MD_SIZE];
    HMAC(uses_rc4(information) ? EVP_md5() : EVP_sha1(), keys.confirmation.data(),
         static_cast<int>(keys.confirmation.size()), eapol.data(), eapol.size(), digest, nullptr);
    std::array<std::uint8_t, mic_size> mic;
    std::copy_n(digest, mic.size(), mic.begin());
    return mic;
}

void rc4_key_data(const eapol_key &key, const pairwise_keys &keys, bytes &data)
{
    bytes whole_key = copy_of(key.iv);
    append(whole_key, keys.encryption);
    RC4_KEY state;
    RC4_set_key(&state, static_cast<int>(whole_key.size()), whole_key.data());
    std::uint8_t skipped[skipped_key_stream] = {};
    RC4(&state, sizeof skipped, skipped, skipped);
    RC4(&state, data.size(), data.data(), data.data());
}

// The pseudo-random function of 802.11: HMAC-SHA1 over label, data and a count.
template <std::size_t size>
std::array<std::uint8_t, size> stretch(frame_view key, std::string_view label, frame_view data)
{
    bytes input = copy_of(view_of(label));
    input.push_back(0);
    append(input, data);
    input.push_back(0);
    bytes output;
    for (; output.size() < size; ++input.back()) {
        std::uint8_t digest[SHA_DIGEST_LENGTH];
        HMAC(EVP_sha1(), key.data(), static_cast<int>(key.size()), input.data(), input.size(),
             digest, nullptr);
        append(output, digest);
    }
    std::array<std::uint8_t, size> result;
    std::copy_n(output.begin(), size, result.begin());
    return result;
}

bytes hexadecimal(std::string_view digits)
{
    bytes value;
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
        value.push_back(static_cast<std::uint8_t>(
            std::strtoul(std::string{digits.substr(i, 2)}.c_str(), nullptr, 16)));
    return value;
}

}  // namespace

eapol_key handshake_terms::blank_message() const
{
    bool has_tkip = pairwise == cipher_suite::tkip;
    return {.descriptor = is_wpa2 ? eapol_key::wpa2_descriptor : eapol_key::wpa_descriptor,
            .information = has_tkip ? eapol_md5_rc4 : eapol_sha1_aes,
            .key_size = has_tkip ? tkip_key_size : ccmp_key_size};
}

bytes network_key(std::string_view passphrase, std::string_view name)
{
    if (passphrase.size() == 2 * network_key_size)
        return hexadecimal(passphrase);
    bytes key(network_key_size);
    frame_view salt = view_of(name);
    PKCS5_PBKDF2_HMAC_SHA1(passphrase.data(), static_cast<int>(passphrase.size()), salt.data(),
                           static_cast<int>(salt.size()), passphrase_rounds,
                           static_cast<int>(key.size()), key.data());
    return key;
}

pairwise_keys derive_keys(frame_view network_key, const mac_address &access_point,
                          const mac_address &station, const key_nonce &access_point_nonce,
                          const key_nonce &station_nonce)
{
    bytes both = copy_of(std::min(access_point, station));
    append(both, std::max(access_point, station));
    append(both, std::min(access_point_nonce, station_nonce));
    append(both, std::max(access_point_nonce, station_nonce));
    auto all = stretch<sizeof(pairwise_keys)>(network_key, "Pairwise key expansion", both);
    pairwise_keys keys;
    std::copy_n(all.begin(), 16, keys.confirmation.begin());
    std::copy_n(all.begin() + 16, 16, keys.encryption.begin());
    std::copy_n(all.begin() + 32, 32, keys.link.begin());
    return keys;
}

key_nonce random_nonce()
{
    key_nonce nonce;
    std::ranges::generate(nonce, [] { return static_cast<std::uint8_t>(random_word()); });
    return nonce;
}

bytes reversed_link_key(frame_view key)
{
    constexpr std::ptrdiff_t sending = 16, receiving = 24, end = 32;
    bytes reversed = copy_of(key);
    if (std::ssize(reversed) == end)
        std::swap_ranges(reversed.begin() + sending, reversed.begin() + receiving,
                         reversed.begin() + receiving);
    return reversed;
}

std::optional<eapol_key> read_eapol_key(frame_view ethernet)
{
    if (ethernet_type(ethernet) != type_eapol)
        return std::nullopt;
    byte_reader in{ethernet};
    in.skip(ethernet_header_size + 1);  // and the version
    if (in.u8() != eapol_type_key)
        return std::nullopt;
    byte_reader body = in.nested(in.be16());
    eapol_key key{.descriptor = body.u8(), .information = body.be16(), .key_size = body.be16()};
    std::uint64_t high = body.be32();
    key.replay_counter = high << 32 | body.be32();
    auto copy = [&](auto &to) { std::ranges::copy(body.bytes(to.size()), to.begin()); };
    copy(key.nonce);
    copy(key.iv);
    body.skip(unused_size + mic_size);
    key.data = copy_of(body.bytes(body.be16()));
    return body.failed() ? std::nullopt : std::optional{key};
}

frame write_eapol_key(const mac_address &to, const mac_address &from, const eapol_key &key,
                      const pairwise_keys &keys)
{
    frame written = copy_of(to);
    append(written, from);
    append_be16(written, type_eapol);
    append(written, bytes{eapol_version, eapol_type_key});
    append_be16(written, fixed_size + key.data.size());
    written.push_back(key.descriptor);
    append_be16(written, key.information);
    append_be16(written, key.key_size);
    append_be32(written, static_cast<std::uint32_t>(key.replay_counter >> 32));
    append_be32(written, static_cast<std::uint32_t>(key.replay_counter));
    append(written, key.nonce);
    append(written, key.iv);
    written.resize(written.size() + unused_size + mic_size);
    append_be16(written, key.data.size());
    append(written, key.data);
    if (key.information & eapol_mic)
        std::ranges::copy(
            mic_of(frame_view{written}.subspan(ethernet_header_size), key.information, keys),
            written.begin() + mic_offset);
    return written;
}

bool mic_is_right(frame_view ethernet, const pairwise_keys &keys)
{
    std::optional<eapol_key> key = read_eapol_key(ethernet);
    if (!key || !(key->information & eapol_mic))
        return false;
    // What a short frame was padded with isn't covered.
    bytes covered = copy_of(ethernet.subspan(ethernet_header_size, eapol_header_size + fixed_size));
    append(covered, key->data);
    constexpr std::size_t at = mic_offset - ethernet_header_size;
    std::array<std::uint8_t, mic_size> mic;
    std::copy_n(covered.begin() + at, mic.size(), mic.begin());
    std::fill_n(covered.begin() + at, mic.size(), 0);
    return CRYPTO_memcmp(mic.data(), mic_of(covered, key->information, keys).data(), mic.size()) ==
           0;
}

void encrypt_key_data(eapol_key &key, const pairwise_keys &keys)
{
    if (uses_rc4(key.information))
        return rc4_key_data(key, keys, key.data);
    if (key.data.size() % wrap_block != 0 || key.data.size() < 2 * wrap_block)
        key.data.push_back(element_vendor);  // begins the padding
    key.data.resize(std::max((key.data.size() + wrap_block - 1) / wrap_block, std::size_t{2}) *
                    wrap_block);
    AES_KEY aes;
    AES_set_encrypt_key(keys.encryption.data(), 128, &aes);
    bytes wrapped(key.data.size() + wrap_block);
    AES_wrap_key(&aes, nullptr, wrapped.data(), key.data.data(),
                 static_cast<unsigned>(key.data.size()));
    key.data = std::move(wrapped);
}

std::optional<bytes> decrypt_key_data(const eapol_key &key, const pairwise_keys &keys)
{
    bytes data = key.data;
    if (uses_rc4(key.information)) {
        rc4_key_data(key, keys, data);
        return data;
    }
    if (data.size() % wrap_block != 0 || data.size() < 3 * wrap_block)
        return std::nullopt;
    AES_KEY aes;
    AES_set_decrypt_key(keys.encryption.data(), 128, &aes);
    int size = AES_unwrap_key(&aes, nullptr, data.data(), key.data.data(),
                              static_cast<unsigned>(key.data.size()));
    if (size <= 0)
        return std::nullopt;
    data.resize(static_cast<std::size_t>(size));
    return data;
}

void append_group_key(bytes &data, const group_key &group)
{
    bytes rest{static_cast<std::uint8_t>(group.key_id), 0};
    append(rest, group.key);
    append_vendor_element(data, group_key_element, rest);
}

std::optional<group_key> read_group_key(frame_view data, cipher_suite suite)
{
    std::optional<frame_view> found = find_vendor_element(data, group_key_element);
    constexpr std::size_t id_place = 4, key_place = 6;
    if (!found || found->size() <= key_place)
        return std::nullopt;
    return group_key{suite, (*found)[id_place] & 3u, copy_of(found->subspan(key_place))};
}

}  // namespace machine
