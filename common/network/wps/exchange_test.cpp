/*
 * Replays recorded WPS registrations through the functions of exchange.h and compares each derived
 * key with the recorded one. The messages are parsed first, then feed one wps_exchange in the
 * order of a real registration: keys, PSKs, authenticators, secrets. Two further tests need no
 * exchange: they check which damaged messages wps_parse_msg() accepts, and how wps_ie_wrap()
 * splits a long message into elements.
 */
#include "common/network/wps/exchange.h"

#include <gmock/gmock.h>

#include "common/network/wps/recorded_exchanges.h"
#include "testing/hex.h"

namespace {

using bytes = std::vector<std::uint8_t>;

template <std::size_t Size>
void copy_to(std::array<std::uint8_t, Size> &to, byte_span from)
{
    // A failed ASSERT leaves only this function; the test goes on, but counts as failed. A missing
    // attribute shows up here as a wrong size.
    ASSERT_EQ(from.size(), Size);
    std::ranges::copy(from, to.begin());
}

// The places in recorded_exchange::messages.
enum message_index : unsigned { m1, m2, m3, m4, m5, m6, m7, m8, done, message_count };

class RecordedExchange : public testing::TestWithParam<recorded_exchange> {};

// From the registrar's side, since its private value is known.
TEST_P(RecordedExchange, gives_the_same_keys_and_passes_all_checks)
{
    const recorded_exchange &recorded = GetParam();
    // `read` borrows from these bytes, so they have to live as long as it does. Message 1 is at
    // index 0.
    bytes messages[message_count];
    wps_parse_attr read[message_count];
    for (unsigned i = 0; i < message_count; ++i) {
        messages[i] = from_hex(recorded.messages[i]);
        ASSERT_EQ(wps_parse_msg(messages[i], read[i]), 0);
    }
    wps_exchange exchange{.is_registrar = true, .private_key = from_hex(recorded.private_key)};
    copy_to(exchange.enrollee_mac, read[m1][WPS_MAC_ADDR]);
    copy_to(exchange.enrollee_nonce, read[m1][WPS_ENROLLEE_NONCE]);
    copy_to(exchange.registrar_nonce, read[m2][WPS_REGISTRAR_NONCE]);
    byte_span pke = read[m1][WPS_PUBLIC_KEY];
    exchange.pke.assign(pke.begin(), pke.end());
    // Must come before the keys are made: that empties private_key, and dh5_init() would then draw
    // a random one that fits no recording.
    dh5_init(exchange);
    EXPECT_THAT(exchange.own_public_key, testing::ElementsAreArray(read[m2][WPS_PUBLIC_KEY]));
    ASSERT_EQ(wps_exchange_keys_from_dh(exchange), 0);
    EXPECT_THAT(exchange.auth_key, testing::ElementsAreArray(from_hex(recorded.auth_key)));
    EXPECT_THAT(exchange.key_wrap_key, testing::ElementsAreArray(from_hex(recorded.key_wrap_key)));
    EXPECT_THAT(exchange.emsk, testing::ElementsAreArray(from_hex(recorded.emsk)));
    wps_device_password_psks(exchange, as_text(from_hex(recorded.pin)));
    EXPECT_THAT(exchange.psk1, testing::ElementsAreArray(from_hex(recorded.psk1)));
    EXPECT_THAT(exchange.psk2, testing::ElementsAreArray(from_hex(recorded.psk2)));

    // Starts at message 2, since an authenticator also covers the message before.
    for (unsigned i = m2; i <= m8; ++i) {
        constexpr std::size_t any_place = 20;
        exchange.last_message = messages[i - 1];
        EXPECT_EQ(wps_process_authenticator(exchange, read[i], messages[i]), 0) << i;
        // `read` isn't parsed again, so the authenticator is still the old one while a byte that
        // it covers has changed.
        messages[i][any_place] ^= 1;
        EXPECT_EQ(wps_process_authenticator(exchange, read[i], messages[i]), -1) << i;
        // Restores the byte, because the next round uses this message as last_message and `read`
        // still points into it.
        messages[i][any_place] ^= 1;
    }
    copy_to(exchange.hash1, read[m3][WPS_E_HASH1]);
    copy_to(exchange.hash2, read[m3][WPS_E_HASH2]);
    bytes storage;
    wps_parse_attr settings;
    ASSERT_EQ(wps_open_encrypted_settings(exchange, read[m5][WPS_ENCR_SETTINGS], storage, settings),
              0);
    EXPECT_EQ(wps_check_secret(exchange, 1, settings[WPS_E_SNONCE1]), 0);
    // The first secret must not pass for the second half, which has its own PSK and its own hash.
    EXPECT_EQ(wps_check_secret(exchange, 2, settings[WPS_E_SNONCE1]), -1);
    // Replaces `storage`, so what `settings` held of message 5 is gone; the first secret had to be
    // checked before.
    ASSERT_EQ(wps_open_encrypted_settings(exchange, read[m7][WPS_ENCR_SETTINGS], storage, settings),
              0);
    EXPECT_EQ(wps_check_secret(exchange, 2, settings[WPS_E_SNONCE2]), 0);
}

INSTANTIATE_TEST_SUITE_P(All, RecordedExchange, testing::ValuesIn(recorded_exchanges));

TEST(WpsAttributes, may_be_damaged_only_as_real_access_points_send_them)
{
    // An attribute is a type of 2 bytes, a length of 2 and a body: 104a 0001 10 has one byte, 10.
    // In the first case only 2 of the next header's 4 bytes are left.
    const struct {
        const char *name, *message;
        int result;
    } cases[] = {
        {"half a header left over", "104a0001101022", -1},
        {"zeros at the end", "104a0001100000000000", 0},
        {"a stray byte after the network key",
         "102700023132"
         "00"
         "10200006010203040506",
         0},
        {"the same after another attribute",
         "104500023132"
         "00"
         "10200006010203040506",
         -1},
        {"a short nonce", "101a000101", -1},
        {"an unknown attribute", "2001000101", 0},
        {"version 2 with two bytes", "1049000700372a00022000", -1},
    };
    for (const auto &c : cases) {
        wps_parse_attr read;
        bytes message = from_hex(c.message);
        EXPECT_EQ(wps_parse_msg(message, read), c.result) << c.name;
    }
}

TEST(WpsAttributes, fill_as_many_elements_as_they_need)
{
    // Each element has two bytes, of which the second is its length, and then a body.
    constexpr std::size_t header_size = 2, longest_body = 255, size = 600;
    // With 4 bytes for the vendor, each full element carries 255 - 4 = 251 bytes. Two of them take
    // 502 of the 600, which leaves 98 for the third, and all three together have 600 + 3 * 6 = 618
    // bytes.
    constexpr std::size_t in_last = size - 2 * (longest_body - wps_vendor_size);
    bytes elements = wps_ie_wrap(bytes(size));
    EXPECT_EQ(elements.size(), size + 3 * (header_size + wps_vendor_size));
    EXPECT_EQ(elements[1], longest_body);
    EXPECT_EQ(elements[2 * (header_size + longest_body) + 1], wps_vendor_size + in_last);
}

}  // namespace
