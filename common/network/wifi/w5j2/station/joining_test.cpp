// The station with the module, as its users in ../ioctls and ../supplicant ask it.
#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/card/w5j2_fixture.h"
#include "common/network/wifi/w5j2/station/station.h"
#include "machine/radio/adhoc_mac.h"

namespace {

using testing::UnorderedElementsAre;

dlan_ssid ssid_of(std::string_view name)
{
    dlan_ssid ssid{.length = static_cast<std::uint32_t>(name.size())};
    std::ranges::copy(name, ssid.bytes);
    return ssid;
}

class W5j2Station : public w5j2_test {
protected:
    bool scan()
    {
        return wosl_req_scan(dlan_station_interface()) == 0 && wosl_wait_for_scan() == 0;
    }

    int join(std::string_view name)
    {
        return wosl_req_bss_start(dlan_station_interface(), {.ssid = ssid_of(name)});
    }
    using w5j2_test::join;

    int set_wep_key(std::string_view key)
    {
        dlan_key record{.index = 0, .make_current = 1};
        record.length = static_cast<std::uint32_t>(key.size());
        std::ranges::copy(key, record.bytes);
        dlan_request_rec request{WLAN_REQ_KEY, DLAN_SET};
        request.write(record);
        return wosl_request_ioctl(dlan_station_interface(), request);
    }

    machine::neighbour_networks neighbours{board.air()};
};

// Each with its channel and its signal in dBm. One of the neighbours doesn't tell its name.
TEST_F(W5j2Station, finds_the_networks_around)
{
    ASSERT_TRUE(scan());
    std::vector<std::string> found;
    for (const bss_entry &network : wlan_scan_table().entries())
        found.push_back(network.ssid + " " + std::to_string(network.channel) + " -" +
                        std::to_string(network.signal_weakness));
    EXPECT_THAT(found, UnorderedElementsAre("home 6 -45", "cafe 1 -72", " 11 -60"));
}

TEST_F(W5j2Station, joins_an_open_network_and_leaves_it)
{
    ASSERT_TRUE(scan());
    ASSERT_EQ(join("cafe"), 0);
    EXPECT_TRUE(dlan_station().link_up);
    EXPECT_EQ(dlan_station().joined_bss.channel, 1);
    EXPECT_EQ(wosl_req_disconnect(dlan_station_interface()), 0);
    EXPECT_FALSE(dlan_station().link_up);
    EXPECT_NE(join("nowhere"), 0);
}

TEST_F(W5j2Station, joins_a_network_with_a_wep_key)
{
    machine::access_point_mac point{board.air(), {2, 0, 0, 0, 9, 9}, {}};
    machine::network_security wep{.type = machine::network_security::kind::wep};
    wep.wep_keys[0] = {'a', 'b', 'c', 'd', 'e'};
    point.start({.name = "old", .channel = 3, .security = wep});
    ASSERT_TRUE(scan());
    EXPECT_NE(join("old"), 0);
    ASSERT_EQ(set_wep_key("abcde"), 0);
    ASSERT_EQ(join("old"), 0);
    EXPECT_TRUE(dlan_station().link_up);
}

TEST_F(W5j2Station, joins_an_ad_hoc_network)
{
    machine::adhoc_mac other{board.air(), {2, 0, 0, 0, 7, 7}, {}};
    other.start({.name = "table", .bssid = {2, 1, 1, 1, 1, 1}, .channel = 3});
    ASSERT_EQ(wosl_set_value(dlan_station_interface(), WLAN_REQ_BSS_MODE, WLAN_IBSS), 0);
    ASSERT_TRUE(scan());
    ASSERT_EQ(join("table"), 0);
    EXPECT_EQ(dlan_station().joined_bss.bssid, (wifi_address{2, 1, 1, 1, 1, 1}));
    EXPECT_TRUE(wait_until([] { return dlan_station().ibss_peer_seen; }, 5s));
    other.stop();
    EXPECT_TRUE(wait_until([] { return !dlan_station().ibss_peer_seen; }, 30s));
}

TEST_F(W5j2Station, starts_an_ad_hoc_network)
{
    ASSERT_EQ(wosl_set_value(dlan_station_interface(), WLAN_REQ_BSS_MODE, WLAN_IBSS), 0);
    ASSERT_TRUE(scan());
    ASSERT_EQ(join("own"), 0);
    EXPECT_EQ(dlan_station().ibss_state, IBSS_STARTED);
    EXPECT_NE(dlan_station().joined_bss.bssid, wifi_address{});
}

// Elements for frames of two kinds: their slots stand in the request afterwards.
// custom_elements.cpp shows the form of a list.
TEST_F(W5j2Station, adds_elements_of_users_to_its_frames)
{
    const std::uint8_t list[] = {0x69, 1,    21,   0,  // type, length of the entries
                                 0xFF, 0xFF, 0x10, 0, 5, 0, 221, 3, 1, 2, 3,  // any slot
                                 0xFF, 0xFF, 0x20, 0, 4, 0, 221, 2, 7, 8};
    const std::uint8_t stored[] = {0, 0, 0x10, 0, 5, 0, 221, 3, 1, 2, 3,  // slot 0
                                   1, 0, 0x20, 0, 4, 0};                  // slot 1
    dlan_request_rec request{WLAN_REQ_CUSTOM_IE, DLAN_SET};
    std::ranges::copy(list, request.bytes(4, sizeof list).begin());
    ASSERT_EQ(wosl_request_ioctl(dlan_station_interface(), request), 0);
    std::span<std::uint8_t> answer = request.bytes(8, sizeof stored);
    EXPECT_THAT(std::vector(answer.begin(), answer.end()), testing::ElementsAreArray(stored));

    constexpr std::uint32_t slot = 0, frames = 0x10, length = 300;  // 256 is the limit
    dlan_request_rec too_long{WLAN_REQ_CUSTOM_IE, DLAN_SET};
    too_long.set(4, DLAN_CUSTOM_IE_TYPE, 2);
    too_long.set(6, DLAN_CUSTOM_IE_HDR_SIZE + length, 2);
    too_long.set(8, slot, 2);
    too_long.set(10, frames, 2);
    too_long.set(12, length, 2);
    EXPECT_NE(wosl_request_ioctl(dlan_station_interface(), too_long), 0);
}

TEST_F(W5j2Station, adds_no_element_of_a_list_that_has_a_wrong_one)
{
    constexpr std::uint16_t unknown_slot = 99;
    const std::uint8_t list[] = {0x69,         1,    20,   0,  // type, length of the entries
                                 0xFF,         0xFF, 0x10, 0, 4, 0, 221, 2, 1, 2,  // any slot
                                 unknown_slot, 0,    0x20, 0, 4, 0, 221, 2, 7, 8};
    dlan_request_rec request{WLAN_REQ_CUSTOM_IE, DLAN_SET};
    std::ranges::copy(list, request.bytes(4, sizeof list).begin());
    EXPECT_NE(wosl_request_ioctl(dlan_station_interface(), request), 0);

    // Slot 0 is still free: the first entry gets it when it comes alone.
    constexpr std::size_t list_header = 4, first_entry = 10;
    dlan_request_rec first{WLAN_REQ_CUSTOM_IE, DLAN_SET};
    std::ranges::copy(std::span{list}.first(list_header + first_entry),
                      first.bytes(4, list_header + first_entry).begin());
    first.set(6, first_entry, 2);
    ASSERT_EQ(wosl_request_ioctl(dlan_station_interface(), first), 0);
    EXPECT_EQ(first.get(8, 2), 0u);
}

}  // namespace
