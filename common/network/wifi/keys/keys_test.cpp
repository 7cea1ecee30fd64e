/*
 * Checks the ciphers against published vectors, and the frame code by round trips and deliberate
 * damage. The main path in carry_a_group_key goes from a group key through encryption, MIC and
 * parsing back to the same key, once for each version. The damage tests start from a valid frame
 * and change a byte or a length, so that a refusal can be traced to that change. The tests share
 * only the small helpers below and can run in any order.
 */
#include <gtest/gtest.h>

#include "common/network/wifi/keys/eapol_key.h"
#include "testing/hex.h"

namespace {

using bytes = std::vector<std::uint8_t>;

bytes as_bytes(const auto &range)
{
    return {range.begin(), range.end()};
}

// Bytes 0 to 15, the key that the RFC 3394 vector below requires.
crypto_key counting_key()
{
    crypto_key key;
    for (std::size_t i = 0; i < key.size(); ++i)
        key[i] = static_cast<std::uint8_t>(i);
    return key;
}

// `tk` stays zero, since neither the MIC nor the key data uses it.
eapol_ptk some_keys()
{
    eapol_ptk ptk;
    crypto_random(ptk.kck);
    crypto_random(ptk.kek);
    return ptk;
}

// eapol_read_group_key looks at the protocol and the group cipher alone, so the rest may stay at
// its defaults.
wifi_security rsn_with(std::uint32_t group)
{
    return {.protocol = WIFI_PROTOCOL_RSN, .group = group};
}

// The vectors of IEEE 802.11, annex "Suggested pass-phrase-to-PSK mapping".
TEST(Crypto, maps_passphrases_as_the_standard_does)
{
    EXPECT_EQ(as_bytes(crypto_psk_of("password", as_byte_span("IEEE"))),
              from_hex("f42c6fc52df0ebef9ebb4b90b38a5f902e83fe1b135a70e23aed762e9710a12e"));
    EXPECT_EQ(as_bytes(crypto_psk_of("ThisIsAPassword", as_byte_span("ThisIsASSID"))),
              from_hex("0dc0d6eb90555ed6419756b9a15ec3e3209b63df707dd508d14581f8982721af"));
    // Digits in both cases must give the same bytes, and the network's name must have no
    // influence.
    std::string digits = "00112233445566778899aabbccddeeff00112233445566778899AABBCCDDEEFF";
    EXPECT_EQ(as_bytes(crypto_psk_of(digits, as_byte_span("any"))), from_hex(digits));
}

// A vector of the annex of IEEE 802.11 about this function.
TEST(Crypto, fills_any_length_with_the_pseudo_random_function)
{
    // 64 is no multiple of SHA-1's 20 bytes, so this also covers the cut in the last block.
    bytes out(64);
    crypto_prf(bytes(20, 0x0B), "prefix", as_byte_span("Hi There"), out);
    EXPECT_EQ(out, from_hex("bcd4c650b30b9684951829e0d75f9d54b862175ed9f00606e17d8da35402ffee"
                            "75df78c3d31e0f889f012120c0862beb67753e7439ae242edb8373698356cf5a"));
}

// The first vector of RFC 3394.
TEST(Crypto, wraps_keys_and_notices_changes)
{
    constexpr std::size_t too_short = 8, no_whole_blocks = 31;
    bytes plain = from_hex("00112233445566778899AABBCCDDEEFF");
    bytes wrapped = crypto_wrap(counting_key(), plain).value();
    EXPECT_EQ(wrapped, from_hex("1FA68B0A8112B447AEF34BD8FB5A7B829D3E862371D2CFE5"));
    EXPECT_EQ(crypto_unwrap(counting_key(), wrapped), plain);
    wrapped[3] ^= 1;
    EXPECT_FALSE(crypto_unwrap(counting_key(), wrapped));
    // 8 is a whole block but below the minimum of 24; 31 is long enough but not whole.
    EXPECT_FALSE(crypto_unwrap(counting_key(), bytes(too_short)));
    EXPECT_FALSE(crypto_unwrap(counting_key(), bytes(no_whole_blocks)));
}

TEST(Crypto, pads_settings)
{
    for (std::size_t length : {0, 15, 16, 17}) {
        bytes plain(length, 7);
        bytes text = crypto_cbc_encrypt(counting_key(), {}, plain);
        // Padding is added even to whole blocks: 15 bytes give 16, but 16 give 32.
        EXPECT_EQ(text.size(), (length / 16 + 1) * 16);
        EXPECT_EQ(crypto_cbc_decrypt(counting_key(), {}, text), plain);
    }
    EXPECT_FALSE(crypto_cbc_decrypt(counting_key(), {}, bytes(32, 1)));
}

class EapolVersions : public testing::TestWithParam<std::uint16_t> {};

TEST_P(EapolVersions, carry_a_group_key)
{
    eapol_ptk ptk = some_keys();
    // Both halves of the counter are set, and differ, so losing or exchanging them would show.
    eapol_key_frame frame{.info =
                              static_cast<std::uint16_t>(GetParam() | EAPOL_MIC | EAPOL_ENCRYPTED),
                          .replay_counter = 0x1'0000'0002};
    bytes key(16, 0x5A);
    // The element has 24 bytes, which AES wraps without padding.
    eapol_write_gtk(frame.data, 2, key);
    ASSERT_TRUE(eapol_encrypt_data(frame, ptk));

    bytes sent = eapol_write_key(frame, ptk);
    sent.resize(sent.size() + 3);  // Ethernet pads short frames
    EXPECT_TRUE(eapol_mic_is_right(sent, ptk));
    std::optional got = eapol_read_key(sent);
    ASSERT_TRUE(got);
    EXPECT_EQ(got->replay_counter, frame.replay_counter);
    ASSERT_TRUE(eapol_decrypt_data(*got, ptk));
    std::optional group = eapol_read_group_key(*got, rsn_with(WIFI_CIPHER_CCMP));
    ASSERT_TRUE(group);
    EXPECT_EQ(group->index, 2);
    EXPECT_EQ(group->key, key);
    // The key's 16 bytes don't fit TKIP, which needs 32.
    EXPECT_FALSE(eapol_read_group_key(*got, rsn_with(WIFI_CIPHER_TKIP)));

    sent[20] ^= 1;  // a byte of the nonce
    EXPECT_FALSE(eapol_mic_is_right(sent, ptk));
}

INSTANTIATE_TEST_SUITE_P(All, EapolVersions, testing::Values(EAPOL_VERSION_RC4, EAPOL_VERSION_AES));

TEST(EapolKey, refuses_frames_that_claim_more_than_they_have)
{
    // Without EAPOL_MIC in the information, the empty keys aren't used.
    bytes frame = eapol_write_key({}, {});
    ASSERT_EQ(frame.size(), 4u + 95u);  // EAPOL's header, and the body without key data
    EXPECT_TRUE(eapol_read_key(frame));
    // The low byte of the data length, at 4 + 93 + 1. It now claims a byte where the body has none
    // left.
    frame[98] = 1;  // the length of the key data
    EXPECT_FALSE(eapol_read_key(frame));
    frame[98] = 0;
    // One more than the 95 that follow the header, so both the parser and the MIC check must
    // refuse it.
    frame[3] = 96;  // the length of the body
    EXPECT_FALSE(eapol_read_key(frame));
    EXPECT_FALSE(eapol_mic_is_right(frame, {}));
    frame.pop_back();
    EXPECT_FALSE(eapol_read_key(frame));
}

TEST(EapolKey, reads_key_data_up_to_its_padding_or_fault)
{
    // The element counts its id and length, hence 4 bytes. Reading ends at dd00, and the last 00
    // isn't looked at.
    bytes data = from_hex("30020100dd0000");  // an element RSN of 4 bytes, and padding
    EXPECT_EQ(eapol_read_data(data).rsn.size(), 4u);
    EXPECT_FALSE(eapol_read_data(data).is_damaged);
    // It claims 16 bytes behind its id and length, and has 4.
    EXPECT_TRUE(eapol_read_data(from_hex("301001000000")).is_damaged);
}

}  // namespace
