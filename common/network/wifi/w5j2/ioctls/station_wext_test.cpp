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

    static int set(std::uint32_t number, std::int32_t value, std::uint16_t flags)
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
    constexpr std::uint16_t pairwise = IW_AUTH_CIPHER_PAIRWISE;
    const struct {
        const char *name;
        std::uint32_t set, get;
        std::uint16_t set_flags, get_flags;
        std::int32_t value, refused;
        int error;  // for the refused value; 0: every value is accepted
    } cases[] = {
        {"RTS", SIOCSIWRTS, SIOCGIWRTS, 0, 0, 2000, 2348, -EINVAL},
        {"fragments", SIOCSIWFRAG, SIOCGIWFRAG, 0, 0, 1000, 255, -EINVAL},
        {"retries", SIOCSIWRETRY, SIOCGIWRETRY, IW_RETRY_LIMIT, 0, 9, 15, -EFAULT},
        {"power", SIOCSIWTXPOW, SIOCGIWTXPOW, 0, 0, 10, 0, 0},
        {"cipher", SIOCSIWAUTH, SIOCGIWAUTH, pairwise, pairwise, IW_AUTH_CIPHER_CCMP, 0, 0},
        {"algorithm", SIOCSIWAUTH, SIOCGIWAUTH, IW_AUTH_80211_AUTH_ALG, IW_AUTH_80211_AUTH_ALG,
         IW_AUTH_ALG_SHARED_KEY, 0, 0},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.name);
        EXPECT_EQ(set(each.set, each.value, each.set_flags), 0);
        if (each.error != 0) {
            EXPECT_EQ(set(each.set, each.refused, each.set_flags), each.error);
        }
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
        EXPECT_EQ(set(SIOCSIWTXPOW, dbm, 0), 0);
        EXPECT_EQ(power().value, dbm);
    }
    EXPECT_EQ(set(SIOCSIWTXPOW, usual + 1, 0), -EFAULT);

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

    const std::string element{
        "\x30\x14\x01\0\0\x0F\xAC\x04\x01\0\0\x0F\xAC\x04\x01\0\0\x0F\xAC\x02\0\0", 22};
    EXPECT_EQ(set_text(SIOCSIWGENIE, element), 0);
    EXPECT_EQ(get_text(SIOCGIWGENIE), element);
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
