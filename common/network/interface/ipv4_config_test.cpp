#include "common/network/interface/interface_fixture.h"
#include "kits/tcpip/dhcp_options.h"
#include "testing/command.h"

using machine::dhcp_server;
using machine::ip;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class Ipv4Config : public interface_test {
protected:
    // After await_address(), a lease of 100 s has been renewed by then.
    static constexpr std::chrono::seconds until_renewal = 55s;

    std::vector<dhcp_server::message_type> take_dhcp_messages()
    {
        std::vector<dhcp_server::message_type> types;
        for (const auto &message : std::exchange(lan.dhcp_messages, {}))
            types.push_back(message.type);
        return types;
    }

    void await_address()
    {
        ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED, 45s));
        board.run_for(2s);
        take_events();
        lan.dhcp_messages.clear();
    }

    std::int32_t lease_remaining() const
    {
        std::int32_t seconds;
        net_iface_get_ipv4_lease_remaining(index, &seconds);
        return seconds;
    }
};

TEST_F(Ipv4Config, has_a_lease_within_three_seconds)
{
    lan.dhcp.wins = ip("192.168.7.9");
    lan.dhcp.lease_s = 3600;
    ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED));
    EXPECT_LT(machine::now(), 3s);
    EXPECT_THAT(take_events(~NET_IFACE_EVENT_IPV6_LOCAL),
                ElementsAre(NET_IFACE_EVENT_RESET, NET_IFACE_EVENT_IPV4));
    EXPECT_EQ(ipv4(), "192.168.7.20");
    EXPECT_EQ(ipv4(net_iface_get_ipv4_subnet_mask), "255.255.255.0");
    EXPECT_EQ(ipv4(net_iface_get_ipv4_gateway), "192.168.7.1");
    EXPECT_EQ(ipv4(net_iface_get_ipv4_boot_server_addr), "192.168.7.1");
    EXPECT_EQ(ipv4(net_iface_get_var_ipv4_wins_addr), "192.168.7.9");
    EXPECT_EQ(ipv4(net_iface_get_var_ipv4_addr), "192.168.7.20");
    EXPECT_EQ(text(net_iface_get_domain), "lan.test");
    EXPECT_EQ(text(net_iface_get_ipv4_device_url), "http://192.168.7.20");
    EXPECT_TRUE(answers_ping());

    const auto &options = lan.dhcp_messages.at(0).options;
    EXPECT_THAT(options.at(option_wanted_options),
                ElementsAre(option_router, option_subnet_mask, option_domain_name, option_wins,
                            option_host_name, option_dns));
    const auto &name = options.at(option_host_name);
    EXPECT_EQ(std::string(name.begin(), name.end()), text(net_iface_get_hostname));
    board.run_for(10s);
    EXPECT_NEAR(lease_remaining(), 3590, 1);
}

TEST_F(Ipv4Config, shows_only_the_link_and_the_address_on_the_console)
{
    ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV6_GLOBAL_CONFIGURED, 30s));
    EXPECT_THAT(board.take_console(),
                testing::ContainsRegex("ethernet link up\\s+"
                                       "NET: got IPv4 addr 192.168.7.20 on NetDrvr\\s+$"));
}

TEST_F(Ipv4Config, follows_a_new_router_and_mask_at_the_renewal_without_an_event)
{
    lan.dhcp.lease_s = 100;
    await_address();
    lan.dhcp.router = ip("192.168.7.254");
    lan.dhcp.mask = ip("255.255.254.0");
    board.run_for(until_renewal);
    EXPECT_EQ(ipv4(net_iface_get_ipv4_gateway), "192.168.7.254");
    EXPECT_EQ(ipv4(net_iface_get_ipv4_subnet_mask), "255.255.254.0");
    EXPECT_GT(lease_remaining(), 85);
    EXPECT_THAT(take_events(NET_IFACE_EVENT_IPV4), IsEmpty());
}

TEST_F(Ipv4Config, tells_the_server_a_new_host_name_at_the_renewal)
{
    lan.dhcp.lease_s = 100;
    await_address();
    net_iface_set_var_hostname(index, "office");
    net_iface_set_var_hostname_origin(index, NET_IFACE_ORIGIN_MANUAL);
    board.run_for(until_renewal);
    const auto &name = lan.dhcp_messages.at(0).options.at(option_host_name);
    EXPECT_EQ(std::string(name.begin(), name.end()), "office");
}

TEST_F(Ipv4Config, asks_again_after_a_refused_renewal)
{
    lan.dhcp.lease_s = 100;
    await_address();
    lan.dhcp.address = ip("192.168.7.21");
    board.run_for(until_renewal);
    EXPECT_EQ(ipv4(), "192.168.7.21");
    // The old address has gone, and the new one has come.
    EXPECT_THAT(take_events(NET_IFACE_EVENT_IPV4), testing::SizeIs(2));
    EXPECT_TRUE(answers_ping());
}

TEST_F(Ipv4Config, pauses_between_attempts_when_the_server_refuses_its_own_offers)
{
    // With each request the server has another address to give, so it refuses the one that it has
    // just offered.
    unsigned refusals = 0;
    lan.dhcp.on_message = [&](const dhcp_server::client_message &message) {
        if (message.type != dhcp_server::request)
            return;
        ++refusals;
        bool has_first = lan.dhcp.address == ip("192.168.7.20");
        lan.dhcp.address = ip(has_first ? "192.168.7.21" : "192.168.7.20");
    };
    board.run_for(12s);
    EXPECT_THAT(refusals, testing::AllOf(testing::Ge(3u), testing::Le(6u)));
    lan.dhcp.on_message = nullptr;
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED));
}

TEST_F(Ipv4Config, uses_a_link_local_address_while_the_server_is_away)
{
    lan.dhcp.lease_s = 100;
    await_address();
    lan.dhcp.serves_dhcp = false;
    board.run_for(102s);
    EXPECT_EQ(ipv4(), "0.0.0.0");
    ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED, 45s));
    EXPECT_THAT(ipv4(), StartsWith("169.254."));

    take_events();
    board.run_for(2min);
    EXPECT_THAT(take_events(), IsEmpty()) << "the address stays while the server is asked";
    lan.dhcp.serves_dhcp = true;
    board.run_for(2min);
    EXPECT_EQ(ipv4(), "192.168.7.20");
    EXPECT_TRUE(answers_ping());
}

TEST_F(Ipv4Config, tries_bootp_after_dhcp)
{
    lan.dhcp.serves_dhcp = false;
    lan.dhcp.serves_bootp = true;
    net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_DHCP |
                                                     NET_IFACE_IPV4_OPTION_BOOTP |
                                                     NET_IFACE_IPV4_OPTION_AUTOIP);
    await_address();
    net_iface_ipv4_method method;
    net_iface_get_ipv4_config_method(index, &method);
    EXPECT_EQ(method, NET_IFACE_IPV4_CONFIGURED_BOOTP);
    EXPECT_EQ(ipv4(), "192.168.7.20");
    EXPECT_EQ(text(net_iface_get_domain), "");
    std::uint32_t dns;
    EXPECT_EQ(net_iface_get_ipv4_dns_addr(index, 0, &dns), NET_IFACE_FAIL);
}

TEST_F(Ipv4Config, shows_a_time_out_when_no_method_is_left)
{
    lan.dhcp.serves_dhcp = false;
    net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_DHCP);
    board.run_for(60s);
    EXPECT_TRUE(has(NET_IFACE_STATUS_IPV4_TIMED_OUT));
    EXPECT_FALSE(has(NET_IFACE_STATUS_IPV4_CONFIGURING));
    EXPECT_THAT(take_dhcp_messages(), testing::SizeIs(4)) << "one try has four";

    lan.dhcp.serves_dhcp = true;
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED, 1min));
}

// --- link-local

TEST_F(Ipv4Config, keeps_its_link_local_address_until_the_second_conflict)
{
    lan.dhcp.serves_dhcp = false;
    ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED, 45s));
    std::string first = ipv4();
    EXPECT_THAT(first, StartsWith("169.254."));
    net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_AUTOIP);
    board.run_for(10s);
    EXPECT_EQ(ipv4(), first) << "reclaimed";

    lan.claim(ip(first.c_str()));
    board.run_for(10s);
    EXPECT_EQ(ipv4(), first) << "defended";
    lan.claim(ip(first.c_str()));
    board.run_for(10s);
    EXPECT_THAT(ipv4(), testing::AllOf(StartsWith("169.254."), testing::Ne(first)));
}

TEST_F(Ipv4Config, keeps_its_address_when_the_user_chooses_a_static_one_later)
{
    lan.dhcp.serves_dhcp = false;
    ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED, 45s));
    std::string address = ipv4();
    net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_MANUAL);
    board.run_for(5s);
    EXPECT_TRUE(has(NET_IFACE_STATUS_IPV4_CONFIGURED));
    EXPECT_EQ(ipv4(), address);
    EXPECT_EQ(ipv4(net_iface_get_ipv4_subnet_mask), "255.255.0.0");
}

TEST_F(Ipv4Config, takes_the_mask_that_it_has_when_the_user_sets_only_a_static_address)
{
    lan.dhcp.serves_dhcp = false;
    ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED, 45s));
    net_iface_set_var_ipv4_addr(index, tm_ipv4(192, 168, 7, 50));
    net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_MANUAL);
    board.run_for(5s);
    EXPECT_EQ(ipv4(), "192.168.7.50");
    EXPECT_EQ(ipv4(net_iface_get_ipv4_subnet_mask), "255.255.0.0");
}

TEST_F(Ipv4Config, probes_once_a_minute_after_ten_conflicts)
{
    // Another station has every address that the printer probes.
    board.ethernet().observe([&](machine::frame_view frame) {
        auto arp = machine::read_arp(frame);
        if (arp && arp->sender.address == ip("0.0.0.0"))
            lan.occupied.insert(arp->target.address);
    });
    net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_AUTOIP);
    board.run_for(30s);
    EXPECT_EQ(lan.occupied.size(), 10u);
    board.run_for(60s);
    EXPECT_EQ(lan.occupied.size(), 11u);

    run_command("net config 0 0");  // back to the defaults
    await_address();
    board.run_for(120s);
    EXPECT_THAT(take_events(NET_IFACE_EVENT_IPV4), IsEmpty()) << "the minute's timer has ended too";
}

// --- manual

TEST_F(Ipv4Config, changes_to_a_static_address_with_one_restart)
{
    await_address();
    run_command("net config 192.168.7.50 255.255.255.0 192.168.7.1");
    board.run_for(900ms);
    net_iface_set_var_ipv4_dns_addr(index, 1, tm_ipv4(192, 168, 7, 2));
    board.run_for(5s);
    EXPECT_THAT(take_dhcp_messages(), ElementsAre(dhcp_server::release));
    EXPECT_THAT(take_events(NET_IFACE_EVENT_RESET), testing::SizeIs(1));
    lan.dhcp.address = ip("192.168.7.50");  // where answers_ping() looks for the printer
    EXPECT_TRUE(answers_ping());
    EXPECT_EQ(lease_remaining(), 0);

    lan.claim(ip("192.168.7.50"));
    board.run_for(1s);
    EXPECT_TRUE(has(NET_IFACE_STATUS_IPV4_ADDR_IN_USE));
    EXPECT_TRUE(has(NET_IFACE_STATUS_IPV4_CONFIGURED));
}

TEST_F(Ipv4Config, keeps_its_settings_when_an_address_is_mistyped)
{
    run_command("net config 192.168.7.50 255.255.255.0 192.168.7.1");
    for (const char *line :
         {"net config 192.168.7,51 255.255.255.0", "net config 192.168.7.51 255.255.2555.0",
          "net config 192.168.7.51 255.255.255.0 192.168.7"})
        EXPECT_THAT(run_command(line), HasSubstr("Usage")) << line;
    board.run_for(5s);
    EXPECT_EQ(ipv4(), "192.168.7.50");
    EXPECT_EQ(ipv4(net_iface_get_ipv4_gateway), "192.168.7.1");
}

TEST_F(Ipv4Config, keeps_a_static_gateway_when_a_renewal_comes_before_the_restart)
{
    lan.dhcp.lease_s = 100;
    await_address();
    lan.dhcp.router = ip("192.168.7.254");
    board.run_for(47500ms);  // the renewal is due in half a second, the restart in a whole one
    run_command("net config 192.168.7.50 255.255.255.0 192.168.7.2");
    board.run_for(5s);
    EXPECT_THAT(take_dhcp_messages(), ElementsAre(dhcp_server::request, dhcp_server::release));
    EXPECT_EQ(ipv4(net_iface_get_ipv4_gateway), "192.168.7.2");
}

TEST_F(Ipv4Config, has_no_address_while_the_static_one_is_unusable)
{
    net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_MANUAL |
                                                     NET_IFACE_IPV4_OPTION_DHCP);
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_ADDR_INVALID));
    lan.occupied = {ip("192.168.7.50")};
    run_command("net config 192.168.7.50 255.255.255.0");
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_ADDR_IN_USE));
    board.run_for(60s);
    EXPECT_FALSE(has(NET_IFACE_STATUS_IPV4_CONFIGURED));
    EXPECT_EQ(ipv4(), "0.0.0.0");
    EXPECT_THAT(take_events(NET_IFACE_EVENT_IPV4), IsEmpty());
    EXPECT_THAT(take_dhcp_messages(), IsEmpty());
    EXPECT_EQ(net_iface_arp_check_addr(index, tm_ipv4(192, 168, 7, 50)), NET_IFACE_ARP_IN_USE);
    EXPECT_EQ(net_iface_arp_check_addr(index, tm_ipv4(192, 168, 7, 51)), NET_IFACE_ARP_FREE);

    lan.occupied.clear();
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED, 70s)) << "the other station has left";
}

TEST_F(Ipv4Config, reports_a_rival_for_its_leased_address_once)
{
    await_address();
    lan.claim(ip("192.168.7.20"));
    board.run_for(1s);
    EXPECT_THAT(board.take_console(), testing::HasSubstr("Late collision"));
    lan.claim(ip("192.168.7.20"));
    board.run_for(1s);
    EXPECT_THAT(board.take_console(), testing::Not(testing::HasSubstr("Late collision")));
}

TEST_F(Ipv4Config, checks_other_addresses_and_goes_on_watching_its_own)
{
    EXPECT_EQ(net_iface_arp_check_addr(index, tm_ipv4(192, 168, 7, 1)), NET_IFACE_ARP_NOT_ASKED)
        << "no link yet";
    await_address();
    EXPECT_EQ(net_iface_arp_check_addr(index, tm_ipv4(192, 168, 7, 1)), NET_IFACE_ARP_IN_USE);
    EXPECT_EQ(net_iface_arp_check_addr(index, tm_ipv4(192, 168, 7, 77)), NET_IFACE_ARP_FREE);
    EXPECT_EQ(net_iface_arp_check_addr(index, tm_ipv4(192, 168, 7, 20)), NET_IFACE_ARP_FREE);
    lan.claim(ip("192.168.7.20"));
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_ADDR_IN_USE));
}
