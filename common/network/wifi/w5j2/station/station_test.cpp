// Channels, countries and the table of networks, without a module.
#include <gmock/gmock.h>

#include "common/network/wifi/w5j2/station/bss_table.h"
#include "common/network/wifi/w5j2/station/country.h"

namespace {

using testing::ElementsAre;

std::vector<int> numbers(const wlan_learned_channels &channels)
{
    std::vector<int> numbers;
    for (const wlan_learned_channel &channel : channels)
        numbers.push_back(channel.channel);
    return numbers;
}

TEST(W5j2Regions, allow_their_own_channels)
{
    wlan_channel_tables tables;
    ASSERT_EQ(wlan_region_setup_tables(tables, wifi_region_japan_only_14, WLAN_BAND_G), 0);
    EXPECT_EQ(tables[0].channels.size(), 1u);
    EXPECT_EQ(wlan_region_find_channel(tables, WLAN_BAND_G, 14)->frequency, 2484);
    EXPECT_FALSE(wlan_region_find_channel(tables, WLAN_BAND_G, 1));

    ASSERT_EQ(wlan_region_setup_tables(tables, wifi_region_us, WLAN_BAND_G | WLAN_BAND_A), 0);
    EXPECT_TRUE(wlan_region_find_channel(tables, WLAN_BAND_A, 52)->radar);
    constexpr std::uint8_t part_of_5ghz = 1;
    EXPECT_EQ(wlan_region_setup_tables(tables, part_of_5ghz, WLAN_BAND_G), -1);
    EXPECT_TRUE(tables[0].channels.empty());
    EXPECT_EQ(wlan_region_max_power(11), 10);  // France allows the least
}

TEST(W5j2Countries, list_channels_in_runs)
{
    const std::uint8_t europe[] = {WIFI_ELEMENT_COUNTRY, 6, 'E', 'U', ' ', 1, 13, 20};
    auto channels = wlan_domain_parse_country(europe, WLAN_BAND_G);
    ASSERT_TRUE(channels);
    EXPECT_EQ(channels->size(), 13u);
    auto triplets = wlan_domain_compress(*channels);
    ASSERT_EQ(triplets.size(), 1u);
    EXPECT_EQ(triplets[0].count, 13);

    // The second triplet is ignored, since 46 comes before the last channel of the first.
    const std::uint8_t high[] = {WIFI_ELEMENT_COUNTRY, 9, 'U', 'S', ' ', 36, 4, 17, 46, 2, 17};
    EXPECT_THAT(numbers(*wlan_domain_parse_country(high, WLAN_BAND_A)),
                ElementsAre(36, 40, 44, 48));
    for (std::size_t length = 0; length < 5; ++length)
        EXPECT_FALSE(wlan_domain_parse_country(byte_span{europe}.first(length), WLAN_BAND_G));
}

// What a module reports of a network with these elements: BSSID, signal, time stamp, beacon period
// 100, and capabilities with WIFI_CAPABILITY_PRIVACY.
std::vector<std::uint8_t> descriptor(std::vector<std::uint8_t> elements)
{
    std::vector<std::uint8_t> bytes{2, 0, 0, 0, 0, 1, 45, 1, 2, 3, 4, 5, 6, 7, 8, 100, 0, 0x11, 0};
    bytes.insert(bytes.end(), elements.begin(), elements.end());
    return bytes;
}

// Each element is its id, the length of its body, and the body.
TEST(W5j2Networks, are_read_from_their_beacons)
{
    auto network = wlan_parse_bss_descriptor(
        descriptor({WIFI_ELEMENT_SSID, 2, 'a', 'b', WIFI_ELEMENT_RATES, 2, 0x82, 0x84,
                    WIFI_ELEMENT_CHANNEL, 1, 6, WIFI_ELEMENT_MORE_RATES, 1, 0x6C}));
    ASSERT_TRUE(network);
    EXPECT_EQ(network->ssid, "ab");
    EXPECT_EQ(network->signal_weakness, 45);
    EXPECT_EQ(network->channel, 6);
    EXPECT_EQ(network->beacon_period, 100);
    EXPECT_TRUE(network->has_privacy());
    EXPECT_THAT(network->rates, ElementsAre(0x82, 0x84, 0x6C));
    EXPECT_EQ(network->element(WIFI_ELEMENT_CHANNEL).size(), 3u);  // id, length, channel
}

TEST(W5j2Networks, are_ignored_when_malformed)
{
    std::vector<std::uint8_t> long_name{WIFI_ELEMENT_SSID, 33};
    long_name.resize(35, 'a');
    EXPECT_FALSE(wlan_parse_bss_descriptor(descriptor(long_name)));
    EXPECT_FALSE(wlan_parse_bss_descriptor(descriptor({WIFI_ELEMENT_SSID, 2, 'a'})));
    EXPECT_FALSE(wlan_parse_bss_descriptor(descriptor({WIFI_ELEMENT_COUNTRY, 2, 'a', 'b'})));
    std::vector<std::uint8_t> whole = descriptor({});
    EXPECT_TRUE(wlan_parse_bss_descriptor(whole));
    whole.pop_back();
    EXPECT_FALSE(wlan_parse_bss_descriptor(whole));
}

TEST(W5j2Networks, replace_the_last_one_when_the_table_is_full)
{
    wlan_bss_table table;
    for (std::uint8_t i = 0; i <= wlan_bss_table::capacity; ++i)
        table.store({.bssid = {i}, .ssid = "net"});
    table.store({.bssid = {3}, .ssid = "net", .channel = 9});
    EXPECT_EQ(table.entries().size(), wlan_bss_table::capacity);
    EXPECT_EQ(table.entries().back().bssid[0], wlan_bss_table::capacity);
    EXPECT_EQ(table.find({3}, "net")->channel, 9);
    table.forget("net");
    EXPECT_TRUE(table.entries().empty());
}

TEST(W5j2Networks, stay_in_a_full_table_when_they_are_near_or_wanted)
{
    wlan_bss_table table;
    table.look_for("wanted");
    for (std::uint8_t i = 0; i < wlan_bss_table::capacity; ++i)
        table.store({.bssid = {i}, .ssid = "far", .signal_weakness = 60});
    table.store({.bssid = {100}, .ssid = "wanted", .signal_weakness = 90});
    table.store({.bssid = {101}, .ssid = "near", .signal_weakness = 40});
    table.store({.bssid = {102}, .ssid = "far", .signal_weakness = 60});
    EXPECT_TRUE(table.find({100}, "wanted"));
    EXPECT_TRUE(table.find({101}, "near"));
}

}  // namespace
