/*
 * Runs the networks with phones that join or scan them. The home tests join a phone by name and
 * passphrase, configure its address and exchange TCP data with the printer's web site or with a
 * host on the peer cable. The last test puts the home and neighbour networks into one air and
 * looks at what a scan hears.
 */
#include "machine/radio/networks.h"

#include "kits/tcpip/ipv4.h"
#include "machine/radio/radio_fixture.h"
#include "testing/wifi_fixture.h"

namespace {

class HomeNetwork : public wifi_test {};

TEST_F(HomeNetwork, lets_a_phone_reach_the_printer_at_the_cable)
{
    wifi_phone phone{board.air(), 3};
    ASSERT_TRUE(join(phone, machine::home_network::name, machine::home_network::passphrase));
    phone.stack.configure("192.168.7.3");
    test_socket web_site = connect(phone, 80);
    web_site.write("GET / HTTP/1.0\r\n\r\n");
    EXPECT_THAT(web_site.read_to_end(), testing::StartsWith("HTTP/"));
}

TEST_F(HomeNetwork, carries_3_MB_a_second_each_way)
{
    constexpr std::size_t size = 3'000'000;
    wifi_phone phone{board.air(), 3};
    ASSERT_TRUE(join(phone, machine::home_network::name, machine::home_network::passphrase));
    phone.stack.configure("192.168.7.3");
    lan_host peer{"peer", {2, 0, 0, 0, 0, 2}, lan.peer_cable()};
    peer.configure("192.168.7.2");

    struct {
        const char *from, *to;
        std::uint32_t address;
    } ways[] = {{phone.name.c_str(), "peer", tm_ipv4(192, 168, 7, 2)},
                {"peer", phone.name.c_str(), tm_ipv4(192, 168, 7, 3)}};
    // The second pass turns the direction round, on a port of its own. The listener opens first,
    // then another thread connects and writes, because this one has to read meanwhile.
    for (std::uint16_t port = 5001; const auto &way : ways) {
        test_socket listener = test_socket::listen(port, way.to);
        start_test_thread([=] {
            test_socket::connect({.ipv4 = way.address, .port = port}, way.from)
                .write(std::string(size, 'x'));
        });
        test_socket receiver = listener.accept();
        machine::nanoseconds start = machine::now();
        EXPECT_EQ(receiver.read_to_end().size(), size);
        // Less than a second for 3,000,000 bytes, counted by machine::now(), is the rate in the
        // test's name.
        EXPECT_LT(machine::now() - start, 1s);
        ++port;
    }
}

class UsualNetworks : public radio_test {};

TEST_F(UsualNetworks, differ_in_channel_and_signal)
{
    using namespace machine;
    lan_switch lan;
    home_network home{air, lan};
    neighbour_networks neighbours{air};
    station_mac phone{air, {2, 0, 0, 0, 1, 1}, {}};
    std::set<std::string> names;
    std::set<unsigned> channels;
    std::set<int> signals;
    phone.scan({}, [&](const std::vector<heard_network> &found) {
        for (const heard_network &each : found) {
            names.insert(name_in(elements_of(each.mpdu)));
            channels.insert(each.channel);
            signals.insert(each.signal);
        }
    });
    ASSERT_TRUE(wait_until([&] { return !names.empty(); }));
    EXPECT_THAT(names, testing::ElementsAre("", "cafe", "home"));
    // Sets drop duplicates, so a channel or signal shared by two of the three networks would leave
    // fewer entries than there are names.
    EXPECT_THAT(channels, testing::SizeIs(names.size()));
    EXPECT_THAT(signals, testing::SizeIs(names.size()));
}

}  // namespace
