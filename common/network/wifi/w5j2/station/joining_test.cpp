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

    int join_network(std::string_view name)
    {
        return wosl_req_bss_start(dlan_station_interface(), {.ssid = ssid_of(name)});
    }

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
    ASSERT_EQ(join_network("cafe"), 0);
    EXPECT_TRUE(dlan_station().link_up);
    EXPECT_EQ(dlan_station().joined_bss.channel, 1);
    EXPECT_EQ(wosl_req_disconnect(dlan_station_interface()), 0);
    EXPECT_FALSE(dlan_station().link_up);
    EXPECT_NE(join_network("nowhere"), 0);
}

TEST_F(W5j2Station, joins_a_network_with_a_wep_key)
{
    machine::access_point_mac point{board.air(), {2, 0, 0, 0, 9, 9}, {}};
    machine::network_security wep{.type = machine::network_security::kind::wep};
    wep.wep_keys[0] = {'a', 'b', 'c', 'd', 'e'};
    point.start({.name = "old", .channel = 3, .security = wep});
    ASSERT_TRUE(scan());
    EXPECT_NE(join_network("old"), 0);
    ASSERT_EQ(set_wep_key("abcde"), 0);
    ASSERT_EQ(join_network("old"), 0);
    EXPECT_TRUE(dlan_station().link_up);
}

TEST_F(W5j2Station, joins_an_ad_hoc_network)
{
    machine::adhoc_mac other{board.air(), {2, 0, 0, 0, 7, 7}, {}};
    other.start({.name = "table", .bssid = {2, 1, 1, 1, 1, 1}, .channel = 3});
    ASSERT_EQ(wosl_set_value(dlan_station_interface(), WLAN_REQ_BSS_MODE, WLAN_IBSS), 0);
    ASSERT_TRUE(scan());
    ASSERT_EQ(join_network("table"), 0);
    EXPECT_EQ(dlan_station().joined_bss.bssid, (wifi_address{2, 1, 1, 1, 1, 1}));
    EXPECT_TRUE(wait_until([] { return dlan_station().ibss_peer_seen; }, 5s));
    other.stop();
    EXPECT_TRUE(wait_until([] { return !dlan_station().ibss_peer_seen; }, 30s));
}

TEST_F(W5j2Station, starts_an_ad_hoc_network)
{
    ASSERT_EQ(wosl_set_value(dlan_station_interface(), WLAN_REQ_BSS_MODE, WLAN_IBSS), 0);
    ASSERT_TRUE(scan());
    ASSERT_EQ(join_network("own"), 0);
    EXPECT_EQ(dlan_station().ibss_state, IBSS_STARTED);
    EXPECT_NE(dlan_station().joined_bss.bssid, wifi_address{});
}

// --- elements of users, which the module adds to its frames

constexpr std::uint16_t probe_requests = dlan_frame_bit(WIFI_PROBE_REQUEST),
                        probe_responses = dlan_frame_bit(WIFI_PROBE_RESPONSE);

struct element_entry {
    std::uint16_t slot, frames;
    machine::bytes elements;
};

// Asks for these entries. custom_elements.cpp shows their form.
dlan_request_rec element_request(const std::vector<element_entry> &entries)
{
    machine::bytes list;
    for (const element_entry &entry : entries) {
        machine::append_le16(list, entry.slot);
        machine::append_le16(list, entry.frames);
        machine::append_le16(list, entry.elements.size());
        machine::append(list, entry.elements);
    }
    constexpr std::size_t type_at = 4, length_at = 6, entries_at = 8;
    dlan_request_rec request{WLAN_REQ_CUSTOM_IE, DLAN_SET};
    request.set(type_at, DLAN_CUSTOM_IE_TYPE, 2);
    request.set(length_at, static_cast<std::uint32_t>(list.size()), 2);
    std::ranges::copy(list, request.bytes(entries_at, list.size()).begin());
    return request;
}

TEST_F(W5j2Station, adds_elements_of_users_to_its_frames)
{
    const machine::bytes first{WIFI_ELEMENT_VENDOR, 3, 1, 2, 3},
        second{WIFI_ELEMENT_VENDOR, 2, 7, 8};
    dlan_request_rec request = element_request({{CUSTOM_IE_AUTO_INDEX, probe_requests, first},
                                                {CUSTOM_IE_AUTO_INDEX, probe_responses, second}});
    ASSERT_EQ(wosl_request_ioctl(dlan_station_interface(), request), 0);
    // Afterwards it has the slots that were chosen.
    EXPECT_EQ(request.payload,
              element_request({{0, probe_requests, first}, {1, probe_responses, second}}).payload);

    constexpr std::size_t longest = sizeof custom_ie_entry::ie_bytes;
    dlan_request_rec too_long = element_request({{0, probe_requests, machine::bytes(longest + 1)}});
    EXPECT_NE(wosl_request_ioctl(dlan_station_interface(), too_long), 0);
}

TEST_F(W5j2Station, adds_no_element_of_a_list_that_has_a_wrong_one)
{
    constexpr std::uint16_t unknown_slot = 99;
    const element_entry good{CUSTOM_IE_AUTO_INDEX, probe_requests, {WIFI_ELEMENT_VENDOR, 2, 1, 2}},
        wrong{unknown_slot, probe_responses, {WIFI_ELEMENT_VENDOR, 2, 7, 8}};
    dlan_request_rec both = element_request({good, wrong});
    EXPECT_NE(wosl_request_ioctl(dlan_station_interface(), both), 0);

    // Slot 0 is still free: the good one gets it when it comes alone.
    dlan_request_rec alone = element_request({good});
    ASSERT_EQ(wosl_request_ioctl(dlan_station_interface(), alone), 0);
    EXPECT_EQ(alone.payload, element_request({{0, good.frames, good.elements}}).payload);
}

}  // namespace
