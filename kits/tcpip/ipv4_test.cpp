#include "kits/tcpip/ipv4.h"

#include "kits/tcpip/dhcp_options.h"
#include "kits/tcpip/diagnostics.h"
#include "kits/tcpip/lan_fixture.h"
#include "kits/tcpip/resolver.h"

using machine::dhcp_server;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<int> results;  // what the callbacks below were given

void note_lease(tm_interface *, int result)
{
    results.push_back(result);
}

void note_conflict(tm_interface *, std::uint32_t, int result)
{
    results.push_back(result);
}

class Dhcp : public lan_fixture {
protected:
    void obtain_lease()
    {
        ASSERT_EQ(tfDhcpUserStart(interface, note_lease), TM_EINPROGRESS);
        run_for(100ms);
        ASSERT_THAT(std::exchange(results, {}), ElementsAre(TM_ENOERROR));
    }
};

TEST_F(Dhcp, obtains_a_lease_and_gives_it_back)
{
    lan.dhcp.dns.push_back(ip("192.168.7.3"));
    lan.dhcp.wins = ip("192.168.7.4");
    lan.dhcp.host_name = "given";
    tfUserSetFqdn(interface, "own");
    tfDhcpConfSet(interface, tm_ipv4(10, 0, 0, 9));
    obtain_lease();
    auto &discover = lan.dhcp_messages.front().options;
    EXPECT_EQ(discover[option_requested_address], ip("10.0.0.9"));
    // Flags, two unused bytes, and the length of the name's only label.
    EXPECT_THAT(discover[option_fqdn], ElementsAre(5, 0, 0, 3, 'o', 'w', 'n'));

    tm_boot_entry lease = tfDhcpUserGetBootEntry(interface).value();
    EXPECT_EQ(lease.address, own_address);
    EXPECT_EQ(lease.mask, tm_ipv4(255, 255, 255, 0));
    EXPECT_EQ(lease.router, server_address);
    EXPECT_THAT(lease.dns, ElementsAre(server_address, tm_ipv4(192, 168, 7, 3)));
    EXPECT_THAT(lease.wins, ElementsAre(tm_ipv4(192, 168, 7, 4), 0));
    EXPECT_EQ(lease.lease_ms, lan.dhcp.lease_s * 1000);
    EXPECT_EQ(lease.host_name + "." + lease.domain_name, "given.lan.test");

    tfDhcpUserStop(interface);
    tcpip_close_interface(interface);
    EXPECT_EQ(lan.dhcp_messages.back().type, dhcp_server::release);
    EXPECT_FALSE(tfDhcpUserGetBootEntry(interface));
}

TEST_F(Dhcp, renews_then_rebinds_then_expires)
{
    lan.dhcp.lease_s = 400;
    obtain_lease();
    run_for(201s);  // it is renewed after 200 s
    EXPECT_THAT(results, ElementsAre(TM_ENOERROR));
    EXPECT_FALSE(lan.dhcp_messages.back().is_broadcast);

    lan.dhcp.serves_dhcp = false;
    run_for(395s);  // any server is asked from 350 s after the renewal on
    EXPECT_TRUE(lan.dhcp_messages.back().is_broadcast);
    EXPECT_EQ(results.size(), 1u);
    run_for(5s);
    EXPECT_THAT(results, ElementsAre(TM_ENOERROR, TM_ETIMEDOUT));
}

TEST_F(Dhcp, stops_after_a_nak_and_can_start_again)
{
    lan.dhcp.lease_s = 60;
    obtain_lease();
    lan.dhcp.address = ip("192.168.7.21");  // so the server refuses to renew the other one
    run_for(31s);
    EXPECT_THAT(std::exchange(results, {}), ElementsAre(TM_EPERM));
    obtain_lease();
    EXPECT_EQ(tfDhcpUserGetBootEntry(interface)->address, tm_ipv4(192, 168, 7, 21));
}

TEST_F(Dhcp, takes_no_unusable_address_and_gives_up_after_half_a_minute)
{
    lan.dhcp.address = ip("127.0.0.1");
    tfDhcpUserStart(interface, note_lease);
    // It waits 2, 4, 8 and 16 s, and each time up to a second longer.
    run_for(29s);
    EXPECT_THAT(results, IsEmpty());
    run_for(6s);
    EXPECT_THAT(results, ElementsAre(TM_ETIMEDOUT));
    EXPECT_EQ(lan.dhcp_messages.size(), 4u);
}

TEST_F(Dhcp, speaks_bootp)
{
    lan.dhcp.serves_bootp = true;
    lan.dhcp.mask.clear();  // so the address's class gives it
    tfBootpUserStart(interface, note_lease);
    run_for(100ms);
    EXPECT_EQ(lan.dhcp_messages.back().type, dhcp_server::bootp);
    EXPECT_EQ(tfBootpUserGetBootEntry(interface).value().mask, tm_ipv4(255, 255, 255, 0));
    EXPECT_FALSE(tfDhcpUserGetBootEntry(interface));
}

class Conflicts : public lan_fixture {
protected:
    static constexpr unsigned probes = 4;

    // The result comes after four seconds.
    void start_probes()
    {
        constexpr std::uint32_t interval_ms = 1000;
        tfUserStartArpSend(interface, own_address, probes, interval_ms, probes * interval_ms);
    }
};

TEST_F(Conflicts, end_the_probes_or_come_later)
{
    const machine::ip_address claimed = ip(inet_addr_to_text(own_address).c_str());
    lan.occupied = {claimed};
    tfUseCollisionDetection(interface, own_address, note_conflict);
    start_probes();
    run_for(5s);
    EXPECT_THAT(std::exchange(results, {}), ElementsAre(TM_EADDRINUSE));

    lan.occupied.clear();
    std::uint32_t frames = tcpip_interface_counters(interface).out.non_unicasts;
    start_probes();
    run_for(3800ms);
    EXPECT_THAT(results, IsEmpty());
    EXPECT_EQ(tcpip_interface_counters(interface).out.non_unicasts - frames, probes);
    run_for(300ms);
    configure();
    lan.claim(claimed);
    run_for(10ms);
    tfCancelCollisionDetection(interface, own_address);
    lan.claim(claimed);
    run_for(10ms);
    EXPECT_THAT(results, ElementsAre(TM_ENOERROR, TM_EADDRINUSE));
}

using Routes = lan_fixture;

TEST_F(Routes, lead_beyond_the_link_only_through_a_gateway)
{
    configure();
    constexpr tm_sockaddr far{.ipv4 = tm_ipv4(198, 51, 100, 1), .port = 7};
    test_socket sender = test_socket::udp();
    EXPECT_FALSE(sender.send_to(far, "lost"));
    EXPECT_EQ(tfGetSocketError(sender.number()), TM_ENETUNREACH);

    // The own address as gateway puts everything on the link.
    lan.occupied = {ip("198.51.100.1")};
    for (std::uint32_t gateway : {server_address, own_address}) {
        ASSERT_EQ(tfAddDefaultGateway(interface, gateway), TM_ENOERROR);
        sender.send_to(far, "arrives");
        run_for(10ms);
        EXPECT_EQ(std::exchange(lan.datagrams, {}).size(), 1u);
        EXPECT_EQ(tcpip_arp_table().back().address, gateway == own_address ? far.ipv4 : gateway);
        tfDelDefaultGateway(interface);
    }
}

TEST_F(Routes, carry_a_ping)
{
    configure();
    static tm_ping_statistics last;
    int session = tfPingOpenStart("192.168.7.1", [](const tm_ping_statistics &now) { last = now; });
    run_for(2500ms);
    tfPingClose(session);
    run_for(2s);
    EXPECT_EQ(last.sent, 3u);
    EXPECT_EQ(last.received, 3u);
}

using Resolver = lan_fixture;

TEST_F(Resolver, finds_addresses_and_names_or_says_why_not)
{
    configure();
    lan.dns.hosts["mail.lan.test"] = ip("192.168.7.25");
    std::uint32_t address = 0;
    std::string name;
    EXPECT_EQ(tfDnsGetHostByName("mail.lan.test", &address), TM_ENETUNREACH);

    tfDnsSetServer(tm_ipv4(192, 168, 7, 99), 0);  // silent
    tfDnsSetServer(server_address, 1);
    EXPECT_EQ(tfDnsGetHostByName("mail.lan.test.", &address), 0);
    EXPECT_EQ(address, tm_ipv4(192, 168, 7, 25));
    EXPECT_EQ(tfDnsGetHostByAddr(address, &name), 0);
    EXPECT_EQ(name, "mail.lan.test");
    EXPECT_EQ(tfDnsGetHostByName("other.lan.test", &address), TM_DNS_ENAME);
    EXPECT_EQ(tfDnsGetHostByName("two..dots", &address), TM_EINVAL);
    constexpr std::uint8_t server_failure = 2;
    lan.dns.failure = server_failure;
    EXPECT_EQ(tfDnsGetHostByName("mail.lan.test", &address), TM_DNS_ESERVER);
    lan.dns.serves = false;
    EXPECT_EQ(tfDnsGetHostByName("mail.lan.test", &address), TM_ETIMEDOUT);
    EXPECT_EQ(tcpip_socket_count(), 0u);
}

}  // namespace
