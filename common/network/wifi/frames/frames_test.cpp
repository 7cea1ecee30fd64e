#include <gmock/gmock.h>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/frames/ethernet.h"
#include "common/network/wifi/frames/security_elements.h"

namespace {

using bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;
using testing::ElementsAreArray;

template <typename Write>
bytes written(Write write)
{
    bytes buffer(2000);
    byte_writer out{buffer};
    write(out);
    EXPECT_FALSE(out.failed());
    buffer.resize(out.written().size());
    return buffer;
}

TEST(WifiElements, end_where_one_is_cut_off)
{
    bytes body{WIFI_ELEMENT_SSID, 2, 'a', 'b', WIFI_ELEMENT_CHANNEL, 1, 6, WIFI_ELEMENT_RSN, 9, 1};
    wifi_elements found = wifi_read_elements(body);
    EXPECT_EQ(as_text(found.ssid), "ab");
    EXPECT_THAT(found.channel, ElementsAre(6));
    EXPECT_FALSE(wifi_has(found.rsn));
}

// In units of 500 kbit/s. The uppermost bit marks the basic rates.
TEST(WifiElements, carry_the_rates)
{
    bytes body = written([](byte_writer &out) { wifi_write_rates(out, wifi_all_rates); });
    EXPECT_THAT(body, ElementsAre(WIFI_ELEMENT_RATES, 8, 0x82, 0x84, 0x8B, 0x96, 0x0C, 0x12, 0x18,
                                  0x24, WIFI_ELEMENT_MORE_RATES, 4, 0x30, 0x48, 0x60, 0x6C));
    wifi_rate_masks masks = wifi_read_rates(wifi_read_elements(body));
    EXPECT_EQ(masks.basic, 0xF);  // the first four
    EXPECT_EQ(masks.supported, wifi_all_rates);
}

TEST(WifiSecurityElements, are_read_as_they_were_written)
{
    for (std::uint32_t protocol : {WIFI_PROTOCOL_WPA, WIFI_PROTOCOL_RSN}) {
        bytes element = written([=](byte_writer &out) {
            wifi_write_security_element(out, {.protocol = protocol,
                                              .group = WIFI_CIPHER_TKIP,
                                              .pairwise = WIFI_CIPHER_CCMP | WIFI_CIPHER_TKIP,
                                              .key_mgmt = WIFI_KEY_MGMT_PSK});
        });
        auto found = wifi_read_security_element(element);
        ASSERT_TRUE(found);
        EXPECT_EQ(found->protocol, protocol);
        EXPECT_EQ(found->group, WIFI_CIPHER_TKIP);
        EXPECT_EQ(found->pairwise, WIFI_CIPHER_CCMP | WIFI_CIPHER_TKIP);
        EXPECT_EQ(found->key_mgmt, WIFI_KEY_MGMT_PSK);
        for (std::size_t length = 0; length < element.size(); ++length)
            EXPECT_FALSE(wifi_read_security_element(byte_span{element}.first(length)));
    }
}

// An access point may count keys that it doesn't list, or add a byte.
TEST(WifiSecurityElements, are_read_without_a_wrong_end)
{
    for (const bytes &end : {bytes{0}, bytes{1, 0}}) {
        bytes element = written([](byte_writer &out) {
            wifi_write_security_element(out, {.protocol = WIFI_PROTOCOL_RSN,
                                              .group = WIFI_CIPHER_CCMP,
                                              .pairwise = WIFI_CIPHER_CCMP,
                                              .key_mgmt = WIFI_KEY_MGMT_PSK});
        });
        element.insert(element.end(), end.begin(), end.end());
        element[1] += static_cast<std::uint8_t>(end.size());
        auto found = wifi_read_security_element(element);
        ASSERT_TRUE(found);
        EXPECT_EQ(found->key_mgmt, WIFI_KEY_MGMT_PSK);
        EXPECT_TRUE(found->pmkids.empty());
    }
}

TEST(WifiEthernet, comes_back_as_it_was)
{
    bytes ethernet{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 8, 0, 'x', 'y'};
    // IPv4, IPX, which travels behind another header, and a length in place of a type.
    for (std::uint16_t type : {0x0800, 0x8137, 0x0002}) {
        ethernet[12] = static_cast<std::uint8_t>(type >> 8);
        ethernet[13] = static_cast<std::uint8_t>(type);
        bytes frame = written([&](byte_writer &out) {
            wifi_write_data(out, ethernet,
                            {.bssid = {0xA, 0xB}, .way = WIFI_FROM_DS, .with_qos = true});
        });
        auto header = wifi_read_header(frame);
        ASSERT_TRUE(header);
        auto found = wifi_read_data(*header, byte_span{frame}.subspan(header->length));
        ASSERT_EQ(found.size(), 1);
        EXPECT_EQ(written([&](byte_writer &out) { found[0].write(out); }), ethernet);
    }
}

TEST(WifiEthernet, comes_out_of_an_aggregate_whole_or_not_at_all)
{
    bytes body;
    for (std::uint8_t length : {60, 62, 61}) {
        body.resize((body.size() + 3) / 4 * 4);
        body.insert(body.end(), 12, length);  // in place of both addresses
        body.insert(body.end(), {0, length});
        body.insert(body.end(), length, 0);
    }
    wifi_header header{.kind = WIFI_QOS_DATA, .flags = WIFI_FROM_DS, .is_amsdu = true};
    auto found = wifi_read_data(header, body);
    ASSERT_EQ(found.size(), 3);
    EXPECT_EQ(found[1].body.size(), 62);
    EXPECT_EQ(found[2].source[0], 61);
    body.pop_back();
    EXPECT_TRUE(wifi_read_data(header, body).empty());
}

// A stranger has written the data of an ordinary packet, and changed the bit that marks aggregates.
// Read as one, the SNAP header and the IPv4 header (from 0x45 on) would be a frame's addresses and
// length, and the data would hold a second frame.
TEST(WifiEthernet, does_not_come_out_of_a_packet_that_is_marked_as_an_aggregate)
{
    const bytes packet{0xAA, 0xAA, 3, 0, 0, 0, 8, 0, 0x45, 0, 0, 31, 0, 2, 'x', 'y',
                       1,    1,    1, 1, 1, 1, 2, 2, 2,    2, 2, 2,  0, 1, 'z'};
    wifi_header header{.kind = WIFI_QOS_DATA, .flags = WIFI_FROM_DS, .is_amsdu = true};
    EXPECT_TRUE(wifi_read_data(header, packet).empty());
}

}  // namespace
