#include "common/network/wps/exchange.h"

#include <gmock/gmock.h>

#include "common/network/wps/recorded_exchanges.h"

namespace {

using bytes = std::vector<std::uint8_t>;

bytes from_hex(std::string_view digits)
{
    bytes out;
    for (std::size_t i = 0; i < digits.size(); i += 2)
        out.push_back(
            static_cast<std::uint8_t>(std::stoi(std::string{digits.substr(i, 2)}, nullptr, 16)));
    return out;
}

template <std::size_t Size>
void copy_to(std::array<std::uint8_t, Size> &to, byte_span from)
{
    ASSERT_EQ(from.size(), Size);
    std::ranges::copy(from, to.begin());
}

class RecordedExchange : public testing::TestWithParam<recorded_exchange> {};

// From the registrar's side, since its private value is known.
TEST_P(RecordedExchange, gives_the_same_keys_and_passes_all_checks)
{
    const recorded_exchange &recorded = GetParam();
    bytes messages[9];
    wps_parse_attr read[9];
    for (unsigned i = 0; i < 9; ++i) {
        messages[i] = from_hex(recorded.messages[i]);
        ASSERT_EQ(wps_parse_msg(messages[i], read[i]), 0);
    }
    wps_exchange exchange{.is_registrar = true, .private_key = from_hex(recorded.private_key)};
    copy_to(exchange.enrollee_mac, read[0][WPS_MAC_ADDR]);
    copy_to(exchange.enrollee_nonce, read[0][WPS_ENROLLEE_NONCE]);
    copy_to(exchange.registrar_nonce, read[1][WPS_REGISTRAR_NONCE]);
    byte_span pke = read[0][WPS_PUBLIC_KEY];
    exchange.pke.assign(pke.begin(), pke.end());
    dh5_init(exchange);
    EXPECT_THAT(exchange.own_public_key, testing::ElementsAreArray(read[1][WPS_PUBLIC_KEY]));
    ASSERT_EQ(wps_exchange_keys_from_dh(exchange), 0);
    EXPECT_THAT(exchange.auth_key, testing::ElementsAreArray(from_hex(recorded.auth_key)));
    EXPECT_THAT(exchange.key_wrap_key, testing::ElementsAreArray(from_hex(recorded.key_wrap_key)));
    EXPECT_THAT(exchange.emsk, testing::ElementsAreArray(from_hex(recorded.emsk)));
    wps_device_password_psks(exchange, as_text(from_hex(recorded.pin)));
    EXPECT_THAT(exchange.psk1, testing::ElementsAreArray(from_hex(recorded.psk1)));
    EXPECT_THAT(exchange.psk2, testing::ElementsAreArray(from_hex(recorded.psk2)));

    for (unsigned i = 1; i < 8; ++i) {
        exchange.last_message = messages[i - 1];
        EXPECT_EQ(wps_process_authenticator(exchange, read[i], messages[i]), 0) << i;
        messages[i][20] ^= 1;
        EXPECT_EQ(wps_process_authenticator(exchange, read[i], messages[i]), -1) << i;
        messages[i][20] ^= 1;
    }
    copy_to(exchange.hash1, read[2][WPS_E_HASH1]);
    copy_to(exchange.hash2, read[2][WPS_E_HASH2]);
    bytes storage;
    wps_parse_attr settings;
    ASSERT_EQ(wps_open_encrypted_settings(exchange, read[4][WPS_ENCR_SETTINGS], storage, settings),
              0);
    EXPECT_EQ(wps_check_secret(exchange, 1, settings[WPS_E_SNONCE1]), 0);
    EXPECT_EQ(wps_check_secret(exchange, 2, settings[WPS_E_SNONCE1]), -1);
    ASSERT_EQ(wps_open_encrypted_settings(exchange, read[6][WPS_ENCR_SETTINGS], storage, settings),
              0);
    EXPECT_EQ(wps_check_secret(exchange, 2, settings[WPS_E_SNONCE2]), 0);
}

INSTANTIATE_TEST_SUITE_P(All, RecordedExchange, testing::ValuesIn(recorded_exchanges));

TEST(WpsAttributes, take_what_real_access_points_send)
{
    const struct {
        const char *name, *message;
        int result;
    } cases[] = {
        {"a byte left over", "104a0001101022", -1},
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
    bytes elements = wps_ie_wrap(bytes(600));
    EXPECT_EQ(elements.size(), 600u + 3 * 6);
    EXPECT_EQ(elements[1], 255);
    EXPECT_EQ(elements[2 * 257 + 1], 98 + 4);
}

}  // namespace
