#include "common/network/dns/dns.h"

#include "common/network/interface/net_iface_vars.h"
#include "testing/command.h"
#include "testing/network_fixture.h"

using machine::ip;
using testing::ElementsAre;
using testing::HasSubstr;

class Dns : public network_test {
protected:
    void SetUp() override
    {
        lan.dhcp.dns.push_back(second);
        lan.occupied = {second};
        lan.dns.hosts["mail.lan.test"] = ip("192.168.7.25");
        network_test::SetUp();
        board.run_for(3s);
        lan.datagrams.clear();
    }

    std::vector<machine::ip_address> take_servers_asked()
    {
        std::vector<machine::ip_address> asked;
        for (const machine::datagram &sent : std::exchange(lan.datagrams, {})) {
            if (sent.to.port == machine::dns_server::port)
                asked.push_back(sent.to.address);
        }
        return asked;
    }

    const machine::ip_address second = ip("192.168.7.3");
};

TEST_F(Dns, uses_the_servers_of_the_lease)
{
    EXPECT_THAT(run_command("dns info"),
                HasSubstr("DHCPv4\nDNS servers:\n[0] 192.168.7.1\n[1] 192.168.7.3\n"));
    EXPECT_THAT(run_command("dns ghbn mail.lan.test"), HasSubstr("IP address is: 192.168.7.25\n"));
    EXPECT_THAT(run_command("dns ghba 192.168.7.25"), HasSubstr("Host name is: mail.lan.test\n"));
    EXPECT_THAT(run_command("dns ghbn no.lan.test"), HasSubstr("Unable to resolve hostname"));
    EXPECT_THAT(run_command("dns ghbn 10.1.2.3"), HasSubstr("IP address is: 10.1.2.3\n"));
    EXPECT_EQ(take_servers_asked().size(), 3u) << "the dotted address needs no server";

    char too_short[sizeof "mail.lan.test" - 1];
    EXPECT_EQ(dns_resolve_address(tm_ipv4(192, 168, 7, 25), too_short, sizeof too_short), -1);
}

TEST_F(Dns, uses_the_servers_of_the_renewed_lease)
{
    lan.dhcp.lease_s = 100;
    order("unplug");
    board.run_for(5s);
    order("plug");
    board.run_for(10s);
    lan.dhcp.dns = {second};
    board.run_for(55s);  // the lease is renewed after half of its time
    lan.datagrams.clear();
    EXPECT_THAT(run_command("dns ghbn mail.lan.test"), HasSubstr("192.168.7.25"));
    EXPECT_THAT(take_servers_asked(), ElementsAre(second));

    net_iface_set_var_ipv4_config_options(net_iface_main_index(), NET_IFACE_IPV4_OPTION_MANUAL);
    board.run_for(6s);  // the interface starts anew with this setting
    EXPECT_THAT(run_command("dns ghbn mail.lan.test"), HasSubstr("192.168.7.25"));
    EXPECT_THAT(take_servers_asked(), ElementsAre(second)) << "the address is static now";
}

TEST_F(Dns, knows_its_servers_when_the_first_look_up_is_for_a_ping)
{
    EXPECT_THAT(run_command("net ping mail.lan.test"), testing::Not(HasSubstr("could not open")));
    EXPECT_THAT(take_servers_asked(), ElementsAre(lan.server.address));
    EXPECT_THAT(run_command("net ping no.lan.test"), HasSubstr("could not open"));
    EXPECT_EQ(take_servers_asked().size(), 1u);
}

TEST_F(Dns, tries_the_other_server_after_a_failure)
{
    lan.dns.failure = 2;  // "server failure"
    std::uint32_t address;
    EXPECT_EQ(dns_resolve_hostname("mail.lan.test", &address), -1);
    EXPECT_THAT(take_servers_asked(), ElementsAre(lan.server.address, second));
    EXPECT_EQ(dns_resolve_hostname("mail.lan.test", &address), -1);
    EXPECT_THAT(take_servers_asked(), ElementsAre(second, lan.server.address));
}

class DnsWithSilentServer : public Dns {
protected:
    void SetUp() override
    {
        lan.dhcp.dns = {ip("192.168.7.9")};  // and the one that the fixture adds
        Dns::SetUp();
    }
};

TEST_F(DnsWithSilentServer, soon_asks_the_other_one)
{
    std::uint32_t address, start = tx_time_get();
    EXPECT_EQ(dns_resolve_hostname("mail.lan.test", &address), 0);
    EXPECT_LT(tx_time_get() - start, 3 * TX_TICKS_PER_SECOND);
}

TEST_F(Dns, uses_the_manual_server_with_a_manual_address)
{
    EXPECT_THAT(run_command("dns set 192.168.7.3"), HasSubstr("DHCP names the DNS servers"));
    run_command("net config 192.168.7.30 255.255.255.0");
    run_command("dns set 192.168.7.3");
    board.run_for(6s);  // the interface starts anew with this setting
    EXPECT_THAT(run_command("dns ghbn mail.lan.test"), HasSubstr("192.168.7.25"));
    EXPECT_THAT(take_servers_asked(), ElementsAre(second));
}
