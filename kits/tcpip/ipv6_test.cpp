#include "kits/tcpip/ipv6.h"

#include <map>

#include "kits/tcpip/lan_fixture.h"

using machine::dhcp6_server;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr auto started = TM_6_DEV_ADDR_CONFIG_STARTED;
constexpr auto failed = TM_6_DEV_ADDR_CONFIG_FAILED;
constexpr auto complete = TM_6_DEV_ADDR_CONFIG_COMPLETE;
constexpr auto deprecated = TM_6_DEV_ADDR_DEPRECATED;
constexpr auto invalidated = TM_6_DEV_ADDR_INVALIDATED;
constexpr bool with_dhcp = true, without_dhcp = false;
constexpr const char *link_local = "fe80::11:22ff:fe33:4455";  // made from the MAC address

std::map<unsigned, std::vector<tm_6_address_event>> events;  // by multihome index
std::vector<tm_6_dhcp_event> dhcp_events;

class Ipv6 : public lan_fixture {
protected:
    void open(bool use_dhcp, const char *manual = "::")
    {
        tf6UseDhcp(interface, [](tm_interface *, tm_6_dhcp_event e) { dhcp_events.push_back(e); });
        auto note = [](tm_interface *, unsigned multihome, const tm_in6_addr &,
                       tm_6_address_event event) { events[multihome].push_back(event); };
        ASSERT_EQ(tfNgOpenInterface(interface, *tfInet6Addr(manual), 64, use_dhcp, note),
                  TM_EINPROGRESS);
        run_for(10s);
    }

    std::string address_at(unsigned multihome) const
    {
        tm_in6_addr address;
        return tfNgGetIpAddress(interface, multihome, &address) == 0 ? inet_addr_to_text(address)
                                                                     : "";
    }
};

TEST_F(Ipv6, takes_addresses_of_all_four_origins)
{
    lan.router.advertises = lan.dhcp6.serves = true;
    open(with_dhcp, "fd00:1::5");
    EXPECT_EQ(address_at(TM_6_MHOME_MANUAL), "fd00:1::5");
    EXPECT_EQ(address_at(TM_6_MHOME_LINK_LOCAL), link_local);
    EXPECT_EQ(address_at(TM_6_MHOME_STATELESS), "fd00:7::11:22ff:fe33:4455");
    EXPECT_EQ(address_at(TM_6_MHOME_DHCP), "fd00:7::100");
    for (const auto &[multihome, reported] : events)
        EXPECT_THAT(reported, ElementsAre(started, complete)) << multihome;
    // Where neighbours look for the addresses that end in 33:4455.
    EXPECT_THAT(host->multicast_filter(),
                Contains(tm_mac_addr{0x33, 0x33, 0xFF, 0x33, 0x44, 0x55}));

    tm_6_boot_entry lease = tf6DhcpGetBootEntry(interface).value();
    EXPECT_THAT(lease.dns, ElementsAre(*tfInet6Addr("fd00:7::1")));
    EXPECT_THAT(lease.domains, ElementsAre("six.test"));
    EXPECT_EQ(lease.fqdn, "printer.six.test");

    // Without its link-local address IPv6 is closed, until it is opened again.
    events.clear();
    tfNgUnConfigInterface(interface, TM_6_MHOME_LINK_LOCAL);
    lan.advertise_router();
    run_for(5s);
    EXPECT_THAT(events, IsEmpty());
    open(without_dhcp);
    EXPECT_THAT(events[TM_6_MHOME_STATELESS], ElementsAre(started, complete));
}

TEST_F(Ipv6, ages_a_stateless_address)
{
    lan.router = {.advertises = true, .preferred_s = 30, .valid_s = 60};
    open(without_dhcp);
    run_for(35s);
    lan.advertise_router();  // makes the deprecated address preferred again
    run_for(10s);
    std::uint32_t preferred, valid;
    tf6GetAddrLifetimes(interface, TM_6_MHOME_STATELESS, &preferred, &valid);
    EXPECT_NEAR(preferred, lan.router.preferred_s - 10, 1);
    EXPECT_NEAR(valid, lan.router.valid_s - 10, 1);
    run_for(60s);
    EXPECT_THAT(events[TM_6_MHOME_STATELESS],
                ElementsAre(started, complete, deprecated, TM_6_DEV_ADDR_PREFERRED, deprecated,
                            invalidated));
}

TEST_F(Ipv6, finds_duplicates_early_and_late)
{
    lan.occupied = {ip("fd00:1::5")};
    open(without_dhcp, "fd00:1::5");
    EXPECT_THAT(events[TM_6_MHOME_MANUAL], ElementsAre(started, failed));
    lan.claim(ip(link_local));
    run_for(10ms);
    EXPECT_THAT(events[TM_6_MHOME_LINK_LOCAL],
                ElementsAre(started, complete, TM_6_DEV_ADDR_DUP_DETECTED));
}

TEST_F(Ipv6, renews_a_lease_loses_it_and_gets_it_again)
{
    lan.dhcp6.serves = true;
    lan.dhcp6.preferred_s = 100;
    lan.dhcp6.valid_s = 200;
    open(with_dhcp);
    run_for(50s);  // half the preferred lifetime
    EXPECT_EQ(dhcp_events.back(), TM_6_DHCP_EVENT_LEASE_RENEWED);
    lan.dhcp6.serves = false;
    run_for(200s);
    EXPECT_THAT(lan.dhcp6.heard, Contains(dhcp6_server::rebind));
    lan.dhcp6.serves = true;
    run_for(20s);
    tf6DhcpUserStop(interface);
    run_for(10ms);
    EXPECT_THAT(events[TM_6_MHOME_DHCP],
                ElementsAre(started, complete, deprecated, invalidated, started, complete,
                            invalidated, TM_6_DEV_ADDR_ALL_RELEASED));
    EXPECT_EQ(lan.dhcp6.heard.back(), dhcp6_server::release);
    EXPECT_EQ(dhcp_events.back(), TM_6_DHCP_EVENT_STOPPED);
}

TEST_F(Ipv6, declines_a_leased_duplicate)
{
    lan.dhcp6.serves = true;
    lan.occupied = {lan.dhcp6.address};
    open(with_dhcp);
    EXPECT_THAT(events[TM_6_MHOME_DHCP],
                ElementsAre(started, failed, invalidated, TM_6_DEV_ADDR_ALL_DECLINED));
    EXPECT_EQ(lan.dhcp6.heard.back(), dhcp6_server::decline);
}

TEST_F(Ipv6, takes_no_multicast_address_from_a_server)
{
    lan.dhcp6.serves = true;
    lan.dhcp6.address = ip("ff02::1");
    open(with_dhcp);
    EXPECT_THAT(events[TM_6_MHOME_DHCP], IsEmpty());
    EXPECT_THAT(dhcp_events, Contains(TM_6_DHCP_EVENT_NO_SERVER));
}

TEST_F(Ipv6, answers_a_datagram_to_a_group)
{
    constexpr const char *group = "ff02::fb";
    constexpr std::uint16_t group_port = 5353, sender_port = 4000;
    test_socket member = test_socket::udp(group_port);
    tfJoinGroup(member.number(), {.family = TM_AF_INET6, .ipv6 = *tfInet6Addr(group)},
                tcpip_interface_index(interface));
    open(without_dhcp);
    EXPECT_THAT(host->multicast_filter(), Contains(machine::multicast_mac(ip(group))));
    lan.send({{lan.server.mac, lan.server6.address, sender_port},
              {machine::multicast_mac(ip(group)), ip(group), group_port},
              {'?'}});
    tm_sockaddr from;
    EXPECT_EQ(member.read_some(&from), "?");
    member.send_to(from, "!");
    run_for(100ms);
    ASSERT_EQ(lan.datagrams.size(), 1u);
    EXPECT_EQ(lan.datagrams[0].from.address, ip(link_local));
}

}  // namespace
