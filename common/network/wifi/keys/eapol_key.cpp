/*
 * Builds, parses and checks EAPOL-Key frames, and derives the keys that protect them. For a
 * received frame, eapol_read_key checks the layout and eapol_mic_is_right checks the MIC on the
 * raw bytes; eapol_decrypt_data must then replace the key data before eapol_read_group_key can
 * find a key in it. Sending runs the other way: eapol_write_gtk appends to the key data,
 * eapol_encrypt_data replaces it, and eapol_write_key comes last, because the MIC covers the
 * encrypted bytes. No state is kept between calls.
 */
#include "common/network/wifi/keys/eapol_key.h"

#include <algorithm>

#include "common/network/wifi/frames/elements.h"

namespace {

// Places and lengths in the layout that eapol_key.h shows.
constexpr std::size_t header_length = 4;
constexpr std::size_t version_offset = header_length + 2;  // the information's second byte
// The fields before the MIC take 1 + 2 + 2 + 8 + 32 + 16 + 8 + 8 = 77 bytes of the body.
constexpr std::size_t mic_offset = header_length + 77, mic_length = 16;
// The 77 bytes before the MIC, its 16, and 2 for the data length.
constexpr std::size_t empty_body = 95;  // without data

constexpr std::uint32_t kde_gtk = 0x000FAC01;
constexpr std::uint8_t transmit_flag = 4;

// The best first.
constexpr std::uint32_t group_ciphers[] = {WIFI_CIPHER_CCMP, WIFI_CIPHER_TKIP, WIFI_CIPHER_WEP104,
                                           WIFI_CIPHER_WEP40};
// WEP isn't here, so a network that offers nothing better for pairwise keys is refused by
// eapol_choose_suites.
constexpr std::uint32_t pairwise_ciphers[] = {WIFI_CIPHER_CCMP, WIFI_CIPHER_TKIP};

// Returns 0 when the set has none of them.
std::uint32_t first_of(std::uint32_t set, std::span<const std::uint32_t> wanted)
{
    // The search follows the order of `wanted`, not of the bits: a set of TKIP and CCMP gives
    // CCMP.
    auto found = std::ranges::find_if(wanted, [=](std::uint32_t bit) { return (set & bit) != 0; });
    return found == wanted.end() ? 0 : *found;
}

// Over the whole frame, in which the MIC is zero.
crypto_key mic_of(byte_span eapol, const eapol_ptk &ptk, unsigned version)
{
    if (version == EAPOL_VERSION_RC4)
        return crypto_hmac_md5(ptk.kck, eapol);
    crypto_key mic;
    // HMAC-SHA1 gives 20 bytes, of which the MIC is the first 16. HMAC-MD5 above gives just 16.
    std::copy_n(crypto_hmac_sha1(ptk.kck, eapol).begin(), mic.size(), mic.begin());
    return mic;
}

template <std::size_t size>
std::array<std::uint8_t, size> read_array(byte_reader &in)
{
    std::array<std::uint8_t, size> out{};
    std::ranges::copy(in.bytes(size), out.begin());
    return out;
}

std::array<std::uint8_t, 32> rc4_key(const eapol_key_frame &frame, const eapol_ptk &ptk)
{
    std::array<std::uint8_t, 32> key;
    // The inner copy runs first and returns the place behind the IV, so the key is 16 bytes of IV
    // and then 16 of KEK.
    std::ranges::copy(ptk.kek, std::ranges::copy(frame.iv, key.begin()).out);
    return key;
}

}  // namespace

eapol_ptk eapol_derive_ptk(byte_span psk, const wifi_address &one, const wifi_address &other,
                           const eapol_nonce &one_nonce, const eapol_nonce &other_nonce)
{
    std::array<std::uint8_t, 76> data;
    byte_writer out{data};
    // Sorting makes the input the same at both ends, whichever passes its own address and nonce
    // first. Otherwise they would derive different keys.
    out.bytes(std::min(one, other));
    out.bytes(std::max(one, other));
    out.bytes(std::min(one_nonce, other_nonce));
    out.bytes(std::max(one_nonce, other_nonce));
    std::array<std::uint8_t, 64> keys;
    crypto_prf(psk, "Pairwise key expansion", data, keys);
    byte_reader in{keys};
    // Braces evaluate their members from left to right, so the reads take bytes 0 to 15, 16 to 31
    // and 32 to 63.
    return {.kck = read_array<16>(in), .kek = read_array<16>(in), .tk = read_array<32>(in)};
}

void eapol_swap_mic_keys(std::span<std::uint8_t, 32> key)
{
    // Exchanges bytes 16 to 23 with 24 to 31 and leaves the cipher key before them. A second call
    // restores the old order.
    std::swap_ranges(key.begin() + 16, key.begin() + 24, key.begin() + 24);
}

std::optional<eapol_key_frame> eapol_read_key(byte_span eapol)
{
    byte_reader header{eapol};
    header.skip(1);  // any protocol version will do
    if (header.u8() != EAPOL_KEY)
        return std::nullopt;
    // Confines the reads below to the length that the header claims, so padding behind the frame
    // is never taken for key data.
    byte_reader in = header.nested(header.be16());
    eapol_key_frame frame;
    frame.descriptor = in.u8();
    frame.info = in.be16();
    frame.key_length = in.be16();
    // The halves are read in two statements because the operands of a single | could be evaluated
    // in either order.
    frame.replay_counter = std::uint64_t{in.be32()} << 32;
    frame.replay_counter |= in.be32();
    frame.nonce = read_array<32>(in);
    frame.iv = read_array<16>(in);
    frame.rsc = read_array<8>(in);
    in.skip(8 + mic_length);
    byte_span data = in.bytes(in.be16());
    frame.data.assign(data.begin(), data.end());
    // The reads above aren't checked one by one; a failure in any of them shows here, before the
    // frame is returned.
    if (in.failed() || (frame.descriptor != frame.rsn && frame.descriptor != frame.wpa))
        return std::nullopt;
    return frame;
}

bool eapol_mic_is_right(byte_span eapol, const eapol_ptk &ptk)
{
    byte_reader in{eapol};
    in.skip(2);
    std::size_t length = header_length + in.be16();
    // Both bounds are needed before the fixed offsets are used: with at least 4 + 95 = 99 bytes,
    // the version at 6 and the MIC at 81 to 96 lie inside. Input under 99 bytes fails one of the
    // two, whatever length was read.
    if (length > eapol.size() || length < header_length + empty_body)
        return false;
    std::vector<std::uint8_t> frame{eapol.begin(), eapol.begin() + static_cast<long>(length)};
    // The sender computed the MIC with zeros in its place. The copy keeps the received MIC in
    // `eapol` for the comparison.
    std::fill_n(frame.begin() + mic_offset, mic_length, 0);
    return crypto_equal(mic_of(frame, ptk, frame[version_offset] & EAPOL_VERSION_MASK),
                        eapol.subspan(mic_offset, mic_length));
}

std::vector<std::uint8_t> eapol_write_key(const eapol_key_frame &frame, const eapol_ptk &ptk,
                                          std::uint8_t protocol_version)
{
    // The length fields have 16 bits, and the body's counts these 95 bytes too, so the data may
    // have at most 65440.
    std::vector<std::uint8_t> body(empty_body + frame.data.size());
    byte_writer out{body};
    out.u8(frame.descriptor);
    out.be16(frame.info);
    out.be16(frame.key_length);
    out.be32(static_cast<std::uint32_t>(frame.replay_counter >> 32));
    out.be32(static_cast<std::uint32_t>(frame.replay_counter));
    out.bytes(frame.nonce);
    out.bytes(frame.iv);
    out.bytes(frame.rsc);
    out.fill(8 + mic_length);
    out.be16(static_cast<std::uint16_t>(frame.data.size()));
    out.bytes(frame.data);
    // The MIC covers the EAPOL header as well, so it can be computed only now, while its place
    // still holds the zeros from fill().
    std::vector<std::uint8_t> eapol = eapol_write(EAPOL_KEY, body, protocol_version);
    if (frame.has(EAPOL_MIC))
        std::ranges::copy(mic_of(eapol, ptk, frame.version()), eapol.begin() + mic_offset);
    return eapol;
}

bool eapol_encrypt_data(eapol_key_frame &frame, const eapol_ptk &ptk)
{
    if (frame.version() == EAPOL_VERSION_RC4) {
        crypto_rc4_skip(rc4_key(frame, ptk), frame.data);
        return true;
    }
    // The padding must be one that eapol_read_data recognises: 22 bytes get the vendor id and one
    // 0, which reads as an empty element. 23 bytes get the id alone, and the reader stops at a
    // single byte left.
    if (!crypto_can_wrap(frame.data.size())) {
        frame.data.push_back(WIFI_ELEMENT_VENDOR);  // begins the padding
        while (!crypto_can_wrap(frame.data.size()))
            frame.data.push_back(0);
    }
    std::optional wrapped = crypto_wrap(ptk.kek, frame.data);
    if (wrapped)
        frame.data = std::move(*wrapped);
    return wrapped.has_value();
}

bool eapol_decrypt_data(eapol_key_frame &frame, const eapol_ptk &ptk)
{
    if (frame.version() == EAPOL_VERSION_RC4) {
        crypto_rc4_skip(rc4_key(frame, ptk), frame.data);
        return true;
    }
    // When the check fails, the frame keeps its encrypted data.
    std::optional plain = crypto_unwrap(ptk.kek, frame.data);
    if (plain)
        frame.data = std::move(*plain);
    return plain.has_value();
}

eapol_key_data eapol_read_data(byte_span data)
{
    eapol_key_data found;
    byte_reader in{data};
    while (in.left() >= 2) {
        std::size_t start = in.position();
        std::uint8_t id = in.u8(), length = in.u8();
        // This must precede the nested read, since the zeros behind the padding's start aren't
        // elements.
        if (id == WIFI_ELEMENT_VENDOR && length == 0)
            break;  // padding
        byte_reader body = in.nested(length);
        if (in.failed()) {
            found.is_damaged = true;
            break;
        }
        // A view into `data`, which must outlive the result. When an element occurs twice, the
        // last one stays.
        byte_span whole = data.subspan(start, in.position() - start);
        if (id == WIFI_ELEMENT_RSN)
            found.rsn = whole;
        if (id != WIFI_ELEMENT_VENDOR)
            continue;
        // The version is read only behind WPA's selector, so for a group key `body` still stands
        // at the flags. That needs 3 bytes: two before the key and at least one of it.
        std::uint32_t selector = body.be32();
        if (selector == WIFI_VENDOR_WPA && body.le16() == 1)  // the element's version
            found.wpa = whole;
        else if (selector == kde_gtk && body.left() >= 3)
            found.gtk = body.rest();
    }
    return found;
}

void eapol_write_gtk(std::vector<std::uint8_t> &data, unsigned index, byte_span key)
{
    constexpr std::size_t length_without_key = 6;
    std::array<std::uint8_t, 64> storage;
    byte_writer out{storage};
    out.u8(WIFI_ELEMENT_VENDOR);
    // Counts the selector, the flags and the 0, but not id and length: a CCMP key of 16 bytes
    // gives 22, and the element has 24.
    out.u8(static_cast<std::uint8_t>(length_without_key + key.size()));
    out.be32(kde_gtk);
    out.u8(index & 3);
    out.u8(0);
    out.bytes(key);
    data.insert(data.end(), out.written().begin(), out.written().end());
}

std::optional<eapol_group_key> eapol_read_group_key(const eapol_key_frame &frame,
                                                    const wifi_security &suites)
{
    std::size_t length = eapol_key_length(suites.group);
    eapol_group_key group;
    byte_span key;
    if (suites.protocol == WIFI_PROTOCOL_RSN) {
        // Without such an element the span is empty, and the length check below refuses it.
        byte_reader in{eapol_read_data(frame.data).gtk};
        std::uint8_t flags = in.u8();
        in.skip(1);
        group.index = flags & 3;
        group.transmit = (flags & transmit_flag) != 0;
        key = in.rest();
    } else {
        group.index = (frame.info & EAPOL_INDEX_MASK) >> EAPOL_INDEX_SHIFT;
        group.transmit = frame.has(EAPOL_INSTALL);
        // The frame's key length cuts off what eapol_encrypt_data padded: a WEP40 key of 5 bytes
        // grows to 16 for AES wrap, and the first 5 are the key. The minimum keeps a false length
        // inside the data.
        key =
            byte_span{frame.data}.first(std::min<std::size_t>(frame.data.size(), frame.key_length));
    }
    // The test for 0 matters: with an unknown cipher, an empty key would otherwise fit.
    if (length == 0 || key.size() != length)
        return std::nullopt;
    group.key.assign(key.begin(), key.end());
    return group;
}

std::optional<wifi_security> eapol_choose_suites(byte_span element)
{
    std::optional<wifi_security> offer = wifi_read_security_element(element);
    if (!offer)
        return std::nullopt;
    wifi_security chosen{.protocol = offer->protocol,
                         .group = first_of(offer->group, group_ciphers),
                         .pairwise = first_of(offer->pairwise, pairwise_ciphers),
                         .key_mgmt = offer->key_mgmt & WIFI_KEY_MGMT_PSK};
    if (chosen.group == 0 || chosen.pairwise == 0 || chosen.key_mgmt == 0)
        return std::nullopt;
    return chosen;
}

bool eapol_version_fits(const eapol_key_frame &frame, const wifi_security &suites)
{
    if (frame.version() == EAPOL_VERSION_AES)
        return true;
    // Some access points send a TKIP group key in the old form to CCMP stations.
    return frame.version() == EAPOL_VERSION_RC4 &&
           (suites.pairwise != WIFI_CIPHER_CCMP ||
            (suites.group != WIFI_CIPHER_CCMP && !frame.has(EAPOL_PAIRWISE)));
}

bool eapol_elements_match(const eapol_key_data &data, byte_span beacon_wpa, byte_span beacon_rsn)
{
    // An element that is absent on one side is no difference, so an access point may repeat just
    // one of the two that its beacons carry.
    auto differs = [](byte_span sent, byte_span heard) {
        return !sent.empty() && !heard.empty() && !std::ranges::equal(sent, heard);
    };
    if (data.wpa.empty() && data.rsn.empty())
        return beacon_wpa.empty() && beacon_rsn.empty();
    // An RSN element that appears only in message 3 means that the beacons lacked the better
    // offer, so this absence does count.
    bool rsn_was_hidden = !data.rsn.empty() && beacon_rsn.empty();
    return !rsn_was_hidden && !differs(data.wpa, beacon_wpa) && !differs(data.rsn, beacon_rsn);
}

std::size_t eapol_key_length(std::uint32_t cipher)
{
    switch (cipher) {
    case WIFI_CIPHER_WEP40:
        return 5;
    case WIFI_CIPHER_WEP104:
        return 13;
    // 16 bytes of cipher key and two MIC keys of 8.
    case WIFI_CIPHER_TKIP:
        return 32;
    case WIFI_CIPHER_CCMP:
        return 16;
    default:
        return 0;
    }
}

std::vector<std::uint8_t> eapol_write(eapol_type type, byte_span body,
                                      std::uint8_t protocol_version)
{
    std::vector<std::uint8_t> eapol(header_length + body.size());
    byte_writer out{eapol};
    out.u8(protocol_version);
    out.u8(type);
    out.be16(static_cast<std::uint16_t>(body.size()));
    out.bytes(body);
    return eapol;
}
