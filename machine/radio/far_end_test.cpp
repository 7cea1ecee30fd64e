#include "machine/radio/far_end.h"

#include "machine/radio/frames.h"
#include "machine/radio/guest.h"
#include "machine/radio/networks.h"
#include "machine/radio/radio_fixture.h"

namespace {

using namespace machine;

// A frame as the stream carries it.
bytes message_with(frame_view mpdu, unsigned frequency)
{
    bytes message;
    append_le16(message, mpdu.size());
    append_le16(message, frequency);
    append(message, mpdu);
    return message;
}

class FarEnd : public radio_test {};

// Two printers' airs, joined as `socat` does it.
class JoinedAirs : public radio_test {
protected:
    void SetUp() override
    {
        there.emplace(other, [&](const bytes &message) {
            for (std::uint8_t each : message)  // in any pieces
                ASSERT_TRUE(here.receive({&each, 1}));
        });
    }

    machine::air other;
    std::optional<far_end> there;
    far_end here{air, [&](const bytes &message) { ASSERT_TRUE(there->receive(message)); }};
    lan_switch lan;
    home_network home{air, lan};
};

TEST_F(JoinedAirs, carry_guests_to_the_other_end)
{
    cable wire;
    wifi_guest guest{other, {2, 0, 0, 0, 1, 1}, wire};
    std::optional<wifi_guest::outcome> result;
    guest.join(home_network::name, home_network::passphrase, [&](auto given) { result = given; });
    ASSERT_TRUE(wait_until([&] { return result.has_value(); }));
    EXPECT_EQ(*result, wifi_guest::outcome::joined);
}

// Of two networks with the same name, a printer joins the stronger one.
TEST_F(JoinedAirs, weaken_the_network_at_the_other_end)
{
    lan_switch other_lan;
    home_network other_home{other, other_lan};
    station_mac phone{air, {2, 0, 0, 0, 1, 1}, {}};
    std::map<mac_address, int> signals;
    phone.scan({}, [&](const std::vector<heard_network> &found) {
        for (const heard_network &each : found)
            signals[read_header(each.mpdu)->transmitter] = each.signal;
    });
    ASSERT_TRUE(wait_until([&] { return signals.size() == 2; }));
    EXPECT_LT(signals[other_home.access_point().address()], signals[home.access_point().address()]);
}

TEST_F(FarEnd, refuses_other_protocols)
{
    // The last is TLS.
    for (std::string_view start : {"POST / HTTP/1.1", "GET / HTTP/1.1", "\x16\x03\x01\x02"}) {
        far_end client{air, [](const bytes &) {}};
        EXPECT_FALSE(client.receive(view_of(start)));
    }
}

TEST_F(FarEnd, may_scan_at_5_ghz)
{
    far_end client{air, [](const bytes &) {}};
    constexpr unsigned frequency_of_channel_36 = 5180;
    bytes probe = write_header({.kind = frame_kind::probe_request});
    EXPECT_TRUE(client.receive(message_with(probe, frequency_of_channel_36)));
}

TEST_F(FarEnd, owns_its_address_after_thousands_of_others)
{
    far_end client{air, [](const bytes &) {}};
    mac_address address{2};
    for (unsigned i = 0; i < 2000; ++i) {
        address[4] = static_cast<std::uint8_t>(i >> 8);
        address[5] = static_cast<std::uint8_t>(i);
        bytes probe = write_header({.kind = frame_kind::probe_request, .transmitter = address});
        ASSERT_TRUE(client.receive(message_with(probe, frequency_of(6))));
        EXPECT_TRUE(client.owns(address));
    }
}

}  // namespace
