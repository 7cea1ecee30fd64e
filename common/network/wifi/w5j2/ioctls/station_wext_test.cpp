#include "common/network/wifi/w5j2/ioctls/station_wext.h"

#include "common/network/wifi/w5j2/ioctls/driver_fixture.h"
#include "machine/radio/networks.h"

namespace {

class WirelessExtensions : public w5j2_driver_test {
protected:
    static int ask(std::uint32_t number, wireless_request &request)
    {
        return wosl_wireless_request(dlan_station_interface(), number, request);
    }

    static int set(std::uint32_t number, std::int32_t value, std::uint16_t flags = 0)
    {
        wireless_request request;
        request.parameter = {.value = value, .fixed = 1, .disabled = 0, .flags = flags};
        return ask(number, request);
    }

    static int set_text(std::uint32_t number, std::string text, std::uint16_t flags = 0)
    {
        wireless_request request;
        request.data = {text.data(), static_cast<std::uint16_t>(text.size()), flags};
        return ask(number, request);
    }

    static std::string get_text(std::uint32_t number, std::uint16_t flags = 0)
    {
        std::string text(256, 0);
        wireless_request request;
        request.data = {text.data(), static_cast<std::uint16_t>(text.size()), flags};
        EXPECT_EQ(ask(number, request), 0);
        return text.substr(0, request.data.length);
    }
};

TEST_F(WirelessExtensions, keep_their_settings)
{
    constexpr std::uint16_t cipher = IW_AUTH_CIPHER_PAIRWISE, algorithm = IW_AUTH_80211_AUTH_ALG;
    const struct {
        const char *name;
        std::uint32_t set, get;
        std::int32_t value;
        std::uint16_t set_flags = 0, get_flags = 0;
    } cases[] = {
        {"RTS", SIOCSIWRTS, SIOCGIWRTS, 2000},
        {"fragments", SIOCSIWFRAG, SIOCGIWFRAG, 1000},
        {"retries", SIOCSIWRETRY, SIOCGIWRETRY, 9, IW_RETRY_LIMIT},
        {"power", SIOCSIWTXPOW, SIOCGIWTXPOW, 10},
        {"cipher", SIOCSIWAUTH, SIOCGIWAUTH, IW_AUTH_CIPHER_CCMP, cipher, cipher},
        {"algorithm", SIOCSIWAUTH, SIOCGIWAUTH, IW_AUTH_ALG_SHARED_KEY, algorithm, algorithm},
    };
    for (const auto &each : cases)
        EXPECT_EQ(set(each.set, each.value, each.set_flags), 0) << each.name;
    // What is out of range changes nothing.
    EXPECT_EQ(set(SIOCSIWRTS, dlan_largest_rts + 1), -EINVAL);
    EXPECT_EQ(set(SIOCSIWFRAG, dlan_smallest_fragment - 1), -EINVAL);
    EXPECT_EQ(set(SIOCSIWRETRY, dlan_most_retries + 1, IW_RETRY_LIMIT), -EFAULT);
    for (const auto &each : cases) {
        SCOPED_TRACE(each.name);
        wireless_request request;
        request.parameter = {.value = 0, .fixed = 0, .disabled = 0, .flags = each.get_flags};
        EXPECT_EQ(ask(each.get, request), 0);
        EXPECT_EQ(request.parameter.value, each.value);
    }
}

TEST_F(WirelessExtensions, change_the_power_after_reading_it)
{
    constexpr std::int32_t usual = 18;  // dBm, the module's greatest
    auto power = [] {
        wireless_request request;
        EXPECT_EQ(ask(SIOCGIWTXPOW, request), 0);
        return request.parameter;
    };
    for (std::int32_t dbm : {10, 12, 7}) {
        EXPECT_EQ(set(SIOCSIWTXPOW, dbm), 0);
        EXPECT_EQ(power().value, dbm);
    }
    EXPECT_EQ(set(SIOCSIWTXPOW, usual + 1), -EFAULT);

    wireless_request automatic;
    EXPECT_EQ(ask(SIOCSIWTXPOW, automatic), 0);
    EXPECT_FALSE(power().fixed);
    EXPECT_EQ(power().value, usual);
}

TEST_F(WirelessExtensions, keep_names_elements_and_keys)
{
    EXPECT_EQ(set_text(SIOCSIWNICKN, "copier"), 0);
    EXPECT_STREQ(get_text(SIOCGIWNICKN).c_str(), "copier");
    EXPECT_EQ(set_text(SIOCSIWNICKN, std::string(17, 'x')), -E2BIG);

    const std::string rsn_element{
        "\x30\x14\x01\0\0\x0F\xAC\x04\x01\0\0\x0F\xAC\x04\x01\0\0\x0F\xAC\x02\0\0", 22};
    EXPECT_EQ(set_text(SIOCSIWGENIE, rsn_element), 0);
    EXPECT_EQ(get_text(SIOCGIWGENIE), rsn_element);
    EXPECT_EQ(set_text(SIOCSIWGENIE, std::string(257, 'x')), -EFAULT);

    // The flags are the number of the key, 1 to 4.
    EXPECT_EQ(set_text(SIOCSIWENCODE, "12345", 2), 0);
    EXPECT_EQ(get_text(SIOCGIWENCODE, 2), "12345");
    EXPECT_EQ(set_text(SIOCSIWENCODE, std::string(14, 'x'), 1), -EINVAL);
    EXPECT_EQ(set_text(SIOCSIWENCODE, "12345", 5), -EINVAL);
}

TEST_F(WirelessExtensions, report_networks_range_and_mode)
{
    machine::neighbour_networks neighbours{board.air()};
    wireless_request request;
    request.data = {};
    ASSERT_EQ(ask(SIOCSIWSCAN, request), 0);
    std::vector<char> events(8000);
    request.data = {events.data(), 8000, 0};
    ASSERT_EQ(ask(SIOCGIWSCAN, request), 0);
    std::string_view stream{events.data(), request.data.length};
    EXPECT_NE(stream.find("cafe"), stream.npos);
    EXPECT_NE(stream.find("Beacon interval=100"), stream.npos);

    iw_range range;
    request.data = {&range, sizeof range, 0};
    ASSERT_EQ(ask(SIOCGIWRANGE, request), 0);
    EXPECT_GE(range.num_channels, 11);
    EXPECT_EQ(range.freq[0].i, 1);
    EXPECT_EQ(wosl_get_wireless_stats(dlan_station_interface()).status, IW_MODE_INFRA);
}

}  // namespace
