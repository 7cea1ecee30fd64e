// link_cipher.cpp: what stands between a protected frame's header and its end.
//
//     WEP    IV (3), key id (1)                                   | data, ICV (4)
//     TKIP   counter 1, filler, counter 0, key id, counter 2 to 5 | data, MIC (8), ICV (4)
//     CCMP   counter 0, counter 1, 0, key id, counter 2 to 5      | data | MIC (8)
//
// The ICV is a CRC-32. WEP and TKIP encrypt with RC4, CCMP with AES in CCM mode.
#include "machine/radio/link_cipher.h"

#include <algorithm>

#define OPENSSL_SUPPRESS_DEPRECATED  // plain RC4, which the newer interface has in a plug-in only
#include <openssl/evp.h>
#include <openssl/rc4.h>
#include <zlib.h>

#include "common/base/bytes/byte_reader.h"
#include "machine/radio/frames.h"
#include "machine/radio/tkip.h"

namespace machine {
namespace {

constexpr std::size_t icv_size = 4;
constexpr std::size_t mic_size = 8;
constexpr std::size_t wep_iv_size = 4;
constexpr std::size_t long_iv_size = 8;
// TKIP's two MIC keys follow these bytes, so its row in the table counts 16 + 2 * 8 = 32.
constexpr std::size_t temporal_key_size = 16;
constexpr std::uint8_t has_long_iv = 0x20;  // beside the key id
constexpr std::size_t longest_counter = 6;

struct cipher_sizes {
    std::size_t key, iv, trailer;
};
// By cipher_suite.
constexpr cipher_sizes sizes[] = {
    {.key = wep40_key_size, .iv = wep_iv_size, .trailer = icv_size},
    {.key = wep104_key_size, .iv = wep_iv_size, .trailer = icv_size},
    {.key = temporal_key_size + 2 * mic_size, .iv = long_iv_size, .trailer = mic_size + icv_size},
    {.key = temporal_key_size, .iv = long_iv_size, .trailer = mic_size}};

// The enum's value is the row number, so the rows must keep the order of cipher_suite.
constexpr const cipher_sizes &sizes_of(cipher_suite suite)
{
    return sizes[static_cast<unsigned>(suite)];
}

// RC4 XORs a key stream over the data in place, so the same call encrypts and decrypts. A new
// state for each frame starts the stream at its beginning.
void rc4(frame_view key, std::span<std::uint8_t> data)
{
    RC4_KEY state;
    RC4_set_key(&state, static_cast<int>(key.size()), key.data());
    RC4(&state, data.size(), data.data(), data.data());
}

void append_icv(bytes &mpdu, std::size_t start)
{
    auto sum = static_cast<std::uint32_t>(
        crc32(0, &mpdu[start], static_cast<unsigned>(mpdu.size() - start)));
    append_le32(mpdu, sum);
}

// Removes the ICV if it fits the data from `start` on.
bool take_icv(bytes &mpdu, std::size_t start)
{
    bytes icv{mpdu.end() - icv_size, mpdu.end()};
    mpdu.resize(mpdu.size() - icv_size);
    std::size_t end = mpdu.size();
    // Making the sum again with append_icv() keeps one definition for both directions. The second
    // sum is compared and then cut off, so the data alone is left whether it fits or not.
    append_icv(mpdu, start);
    bool fits = std::equal(icv.begin(), icv.end(), mpdu.begin() + static_cast<std::ptrdiff_t>(end));
    mpdu.resize(end);
    return fits;
}

void insert(bytes &mpdu, std::size_t at, frame_view added)
{
    mpdu.insert(mpdu.begin() + static_cast<std::ptrdiff_t>(at), added.begin(), added.end());
}

void erase(bytes &mpdu, std::size_t at, std::size_t size)
{
    auto start = mpdu.begin() + static_cast<std::ptrdiff_t>(at);
    mpdu.erase(start, start + static_cast<std::ptrdiff_t>(size));
}

std::uint8_t counter_byte(std::uint64_t counter, unsigned place)
{
    return static_cast<std::uint8_t>(counter >> 8 * place);
}

std::array<std::uint8_t, long_iv_size> long_iv(std::uint8_t first, std::uint8_t second,
                                               std::uint8_t third, unsigned key_id,
                                               std::uint64_t counter)
{
    // The key id fills the top two bits: 3 gives 0xC0 | 0x20 = 0xE0.
    return {first,
            second,
            third,
            static_cast<std::uint8_t>(key_id << 6 | has_long_iv),
            counter_byte(counter, 2),
            counter_byte(counter, 3),
            counter_byte(counter, 4),
            counter_byte(counter, 5)};
}

// The places are those of the counter's bytes 0 and 1, which TKIP and CCMP put elsewhere.
std::uint64_t counter_in(frame_view iv, unsigned place_of_0, unsigned place_of_1)
{
    std::uint64_t counter = iv[place_of_0] | iv[place_of_1] << 8;
    // From byte 2 on both suites agree: bytes 4 to 7 of the IV, behind the key id. In CCMP's 0c e7
    // 00 20 76 97 03 b5 the first two bytes give 0xe70c, and the last four make it 0xb5039776e70c.
    for (unsigned place = 2; place < longest_counter; ++place)
        counter |= std::uint64_t{iv[place + 2]} << 8 * place;
    return counter;
}

// Over the addresses of the Ethernet frame, the priority and the data.
michael_code tkip_mic(frame_view key, frame_view mpdu, frame_view data)
{
    mpdu_header header = *read_header(mpdu);
    // The MIC belongs to the Ethernet frame, so it takes destination and source. Towards the
    // network the third address is the destination, and from the network it is the source.
    bool to_network = header.flags & flag_to_network,
         from_network = header.flags & flag_from_network;
    bytes covered = copy_of(to_network ? header.third : header.receiver);
    append(covered, from_network ? header.third : header.transmitter);
    append(covered, bytes{header.tid, 0, 0, 0});
    append(covered, data);
    return michael(key, covered);
}

// The parts of the header that no repetition changes.
bytes ccmp_authenticated_header(frame_view mpdu, std::size_t size)
{
    constexpr std::uint8_t subtype_bits = 0x70;
    constexpr std::uint8_t order_bit = 0x80;
    constexpr std::uint8_t fragment_mask = 0x0F;  // in the sequence control
    constexpr std::size_t addresses = 4, sequence = 22, fourth_address = 24;
    mpdu_header header = *read_header(mpdu);
    // A repeated frame can differ in these bits. Were they covered, a good retry would fail the
    // MIC check.
    std::uint8_t changing = flag_retry | flag_power_save | flag_more_data;
    if (is_qos(header.kind))
        changing |= order_bit;
    // Both ends must come to the same bytes. A plain data frame that starts with 08 48, a retry,
    // is covered as 08 40.
    bytes covered{static_cast<std::uint8_t>(mpdu[0] & ~(is_data(mpdu) ? subtype_bits : 0)),
                  static_cast<std::uint8_t>((mpdu[1] & ~changing) | flag_protected)};
    append(covered, mpdu.subspan(addresses, sequence - addresses));
    // The sequence number is masked out, and only the fragment number, the low four bits, stays
    // covered.
    append(covered, bytes{static_cast<std::uint8_t>(mpdu[sequence] & fragment_mask), 0});
    std::size_t qos_size = is_qos(header.kind) ? 2 : 0;
    // This is the fourth address, if there is one: a QoS header of 26 bytes leaves 26 - 24 - 2 = 0
    // bytes here, one of 32 leaves 6.
    append(covered, mpdu.subspan(fourth_address, size - fourth_address - qos_size));
    if (qos_size != 0)
        append(covered, bytes{header.tid, 0});
    return covered;
}

bytes ccmp_nonce(frame_view mpdu, std::uint64_t counter)
{
    mpdu_header header = *read_header(mpdu);
    constexpr std::uint8_t for_management = 0x10;
    // The nonce has 1 + 6 + 6 = 13 bytes. CCM needs a different one for each frame under the same
    // key, which the counter provides. Its bytes go in high byte first, the other way round than
    // in the IV.
    bytes nonce{is_management(mpdu) ? for_management : header.tid};
    append(nonce, header.transmitter);
    for (unsigned place = longest_counter; place-- > 0;)
        nonce.push_back(counter_byte(counter, place));
    return nonce;
}

// The direction comes first: a context that encrypts takes no tag.
void begin_ccm(EVP_CIPHER_CTX *context, bool encrypts, std::size_t nonce_size, std::uint8_t *mic)
{
    EVP_CipherInit_ex(context, nullptr, nullptr, nullptr, nullptr, encrypts);
    // The sizes of nonce and tag have to be set before the key and the nonce arrive. Without `mic`
    // the last call sets just the size of the tag; with it, also the tag to compare.
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_IVLEN, static_cast<int>(nonce_size), nullptr);
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, mic_size, mic);
}

}  // namespace

std::size_t key_size_of(cipher_suite suite)
{
    return sizes_of(suite).key;
}

void link_cipher::context_deleter::operator()(evp_cipher_ctx_st *context) const
{
    EVP_CIPHER_CTX_free(context);
}

link_cipher::link_cipher(cipher_suite suite, frame_view key, unsigned key_id)
    : suite_{suite}, key_id_{key_id & 3}, key_{copy_of(key)}
{
    key_.resize(key_size_of(suite));
    if (suite != cipher_suite::ccmp)
        return;
    context_.reset(EVP_CIPHER_CTX_new());
    // The cipher is chosen once. Later calls pass null for it and bring the key and the nonce for
    // each frame.
    EVP_CipherInit_ex(context_.get(), EVP_aes_128_ccm(), nullptr, nullptr, nullptr, 1);
}

std::size_t link_cipher::iv_size() const
{
    return sizes_of(suite_).iv;
}

std::size_t link_cipher::trailer_size() const
{
    return sizes_of(suite_).trailer;
}

void link_cipher::protect(bytes &mpdu)
{
    std::size_t header = header_size(mpdu);
    if (header == 0)
        return;
    mpdu[1] |= flag_protected;
    // The first frame carries 1. For TKIP and CCMP the receiving side starts at 0 and demands a
    // greater counter, so 0 would count as a replay.
    ++sent_;
    if (suite_ == cipher_suite::ccmp)
        protect_ccmp(mpdu, header);
    else if (suite_ == cipher_suite::tkip)
        protect_tkip(mpdu, header);
    else
        protect_wep(mpdu, header);
}

link_cipher::verdict link_cipher::open(bytes &mpdu)
{
    std::size_t header = header_size(mpdu);
    if (header == 0 || !(mpdu[1] & flag_protected))
        return verdict::not_protected;
    // The steps behind this cut off IV and trailer without looking at the size again.
    if (mpdu.size() < header + iv_size() + trailer_size())
        return verdict::bad_icv;
    // Decryption overwrites the frame before its check can fail, so it works on a copy, and the
    // caller's frame stays as it came.
    bytes opened = mpdu;
    verdict result = suite_ == cipher_suite::ccmp   ? open_ccmp(opened, header)
                     : suite_ == cipher_suite::tkip ? open_tkip(opened, header)
                                                    : open_wep(opened, header);
    if (result == verdict::good) {
        mpdu = std::move(opened);
        mpdu[1] &= ~flag_protected;
    }
    return result;
}

std::uint64_t &link_cipher::last_received(frame_view mpdu)
{
    // Each priority counts for itself, since frames of a higher one may overtake others. The
    // caller gets a reference, so it can compare first and store the counter once the frame has
    // proved good.
    mpdu_header header = *read_header(mpdu);
    return received_[is_qos(header.kind) ? header.tid : priorities - 1];
}

// --- WEP

void link_cipher::protect_wep(bytes &mpdu, std::size_t header)
{
    // The low 24 bits of the counter, high byte first: frame 1 gets 00 00 01. They also begin the
    // RC4 key.
    bytes iv{counter_byte(sent_, 2), counter_byte(sent_, 1), counter_byte(sent_, 0)};
    bytes key = iv;
    append(key, key_);
    // The ICV is encrypted too, so it comes before RC4. The IV goes in afterwards, as the receiver
    // must read it in the clear.
    append_icv(mpdu, header);
    rc4(key, std::span{mpdu}.subspan(header));
    iv.push_back(static_cast<std::uint8_t>(key_id_ << 6));
    insert(mpdu, header, iv);
}

link_cipher::verdict link_cipher::open_wep(bytes &mpdu, std::size_t header)
{
    // The IV's three bytes must be taken before erase() removes them. No counter is compared here,
    // so a repeated WEP frame opens again.
    bytes key = copy_of(frame_view{mpdu}.subspan(header, wep_iv_size - 1));
    append(key, key_);
    erase(mpdu, header, wep_iv_size);
    rc4(key, std::span{mpdu}.subspan(header));
    return take_icv(mpdu, header) ? verdict::good : verdict::bad_icv;
}

// --- TKIP

void link_cipher::protect_tkip(bytes &mpdu, std::size_t header)
{
    frame_view sending_key = frame_view{key_}.subspan(temporal_key_size, mic_size);
    // The MIC comes first, as the ICV covers it, and RC4 then covers both.
    append(mpdu, tkip_mic(sending_key, mpdu, frame_view{mpdu}.subspan(header)));
    append_icv(mpdu, header);
    rc4_key key =
        tkip_mix(frame_view{key_}.first(temporal_key_size), read_header(mpdu)->transmitter, sent_);
    rc4(key, std::span{mpdu}.subspan(header));
    // The RC4 key begins with the counter's low bytes and the filler, which everybody may know.
    insert(mpdu, header, long_iv(key[0], key[1], key[2], key_id_, sent_));
}

link_cipher::verdict link_cipher::open_tkip(bytes &mpdu, std::size_t header)
{
    // TKIP's low counter byte stands at place 2 and the next one at 0, with the filler between
    // them.
    std::uint64_t counter = counter_in(frame_view{mpdu}.subspan(header), 2, 0);
    std::uint64_t &last = last_received(mpdu);
    if (counter <= last)
        return verdict::replayed;
    erase(mpdu, header, long_iv_size);
    rc4(tkip_mix(frame_view{key_}.first(temporal_key_size), read_header(mpdu)->transmitter,
                 counter),
        std::span{mpdu}.subspan(header));
    if (!take_icv(mpdu, header))
        return verdict::bad_icv;
    bytes mic{mpdu.end() - mic_size, mpdu.end()};
    mpdu.resize(mpdu.size() - mic_size);
    frame_view receiving_key = frame_view{key_}.subspan(temporal_key_size + mic_size);
    if (!std::ranges::equal(mic, tkip_mic(receiving_key, mpdu, frame_view{mpdu}.subspan(header))))
        return verdict::bad_mic;
    // Stored last, so that a frame that failed a check doesn't raise the counter and shut out
    // later good ones.
    last = counter;
    return verdict::good;
}

// --- CCMP

void link_cipher::protect_ccmp(bytes &mpdu, std::size_t header)
{
    EVP_CIPHER_CTX *context = context_.get();
    bytes covered = ccmp_authenticated_header(mpdu, header), nonce = ccmp_nonce(mpdu, sent_);
    std::size_t size = mpdu.size() - header;
    int written;
    std::uint8_t mic[mic_size];
    // The order is the one OpenSSL needs: sizes, key and nonce, length of the data, header, data,
    // and the tag only at the end.
    begin_ccm(context, true, nonce.size(), nullptr);
    EVP_CipherInit_ex(context, nullptr, nullptr, key_.data(), nonce.data(), 1);
    // CCM has to know the size first.
    EVP_CipherUpdate(context, nullptr, &written, nullptr, static_cast<int>(size));
    EVP_CipherUpdate(context, nullptr, &written, covered.data(), static_cast<int>(covered.size()));
    EVP_CipherUpdate(context, mpdu.data() + header, &written, mpdu.data() + header,
                     static_cast<int>(size));
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, mic_size, mic);
    append(mpdu, mic);
    insert(mpdu, header,
           long_iv(counter_byte(sent_, 0), counter_byte(sent_, 1), 0, key_id_, sent_));
}

link_cipher::verdict link_cipher::open_ccmp(bytes &mpdu, std::size_t header)
{
    std::uint64_t counter = counter_in(frame_view{mpdu}.subspan(header), 0, 1);
    std::uint64_t &last = last_received(mpdu);
    if (counter <= last)
        return verdict::replayed;
    bytes covered = ccmp_authenticated_header(mpdu, header), nonce = ccmp_nonce(mpdu, counter);
    bytes mic{mpdu.end() - mic_size, mpdu.end()};
    mpdu.resize(mpdu.size() - mic_size);
    erase(mpdu, header, long_iv_size);

    EVP_CIPHER_CTX *context = context_.get();
    auto size = static_cast<int>(mpdu.size() - header);
    int written;
    // The tag has to be there before the data, because OpenSSL compares it within the update that
    // decrypts, and no final call follows.
    begin_ccm(context, false, nonce.size(), mic.data());
    EVP_CipherInit_ex(context, nullptr, nullptr, key_.data(), nonce.data(), 0);
    EVP_CipherUpdate(context, nullptr, &written, nullptr, size);
    EVP_CipherUpdate(context, nullptr, &written, covered.data(), static_cast<int>(covered.size()));
    if (EVP_CipherUpdate(context, mpdu.data() + header, &written, mpdu.data() + header, size) <= 0)
        return verdict::bad_mic;
    last = counter;
    return verdict::good;
}

unsigned key_id_of(frame_view mpdu)
{
    // In each suite's IV the key id is the top of the fourth byte: 0xE0 >> 6 = 3.
    std::size_t place = header_size(mpdu) + wep_iv_size - 1;
    return place < mpdu.size() ? mpdu[place] >> 6 : 0;
}

}  // namespace machine
