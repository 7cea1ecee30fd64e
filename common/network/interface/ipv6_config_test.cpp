#include "common/network/interface/interface_fixture.h"
#include "testing/command.h"

using machine::ip;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class Ipv6Config : public interface_test {
protected:
    static constexpr std::uint32_t ipv6_events =
        NET_IFACE_EVENT_IPV6_LOCAL | NET_IFACE_EVENT_IPV6_GLOBAL;

    std::string link_local() const
    {
        net_ipv6_addr address;
        net_iface_get_ipv6_link_local_addr(index, &address);
        return inet_addr_to_text(address.addr);
    }

    std::vector<std::string> preferred() const
    {
        std::vector<std::string> texts;
        net_ipv6_addr address;
        net_iface_ipv6_handle handle;
        net_iface_get_ipv6_preferred_addr(index, &address, &handle);
        for (; handle; net_iface_get_ipv6_next_preferred_addr(index, &address, &handle, handle))
            texts.push_back(inet_addr_to_text(address.addr));
        return texts;
    }

    void use_static_address(const char *text)
    {
        net_iface_set_var_ipv6_addr(index, {*tfInet6Addr(text), 64});
        net_iface_set_var_ipv6_config_options(index, NET_IFACE_IPV6_OPTION_MANUAL |
                                                         NET_IFACE_IPV6_OPTION_DHCPV6);
    }

    // The test router's prefix, and the beginning of the printer's MAC address.
    static inline const auto stateless = StartsWith("fd00:7::b7:1aff:");
};

TEST_F(Ipv6Config, declares_the_global_stage_after_twenty_seconds_even_without_a_router)
{
    ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV6_LOCAL_CONFIGURED, 10s));
    EXPECT_THAT(link_local(), StartsWith("fe80::b7:1aff:fe"));
    EXPECT_EQ(text(net_iface_get_ipv6_device_url), "http://[" + link_local() + "]");
    board.run_for(19s);
    EXPECT_THAT(take_events(ipv6_events), ElementsAre(NET_IFACE_EVENT_IPV6_LOCAL));
    board.run_for(2s);
    EXPECT_THAT(take_events(ipv6_events), ElementsAre(NET_IFACE_EVENT_IPV6_GLOBAL));
    EXPECT_TRUE(has(NET_IFACE_STATUS_IPV6_GLOBAL_TIMED_OUT));

    lan.advertise_router();
    board.run_for(5s);
    EXPECT_THAT(preferred(), ElementsAre(stateless));
    EXPECT_FALSE(has(NET_IFACE_STATUS_IPV6_GLOBAL_TIMED_OUT));
}

TEST_F(Ipv6Config, lists_the_addresses_by_state_and_lifetime)
{
    lan.router = {.advertises = true, .preferred_s = 60, .valid_s = 120};
    lan.dhcp6.serves = true;
    use_static_address("fd00:9::5");
    board.run_for(30s);
    EXPECT_THAT(preferred(), ElementsAre("fd00:7::100", stateless, "fd00:9::5"))
        << "an infinite lifetime counts as the shortest";
    EXPECT_THAT(run_command("net v6info"), HasSubstr("ipv6 dhcpv6     = fd00:7::100\n"));

    net_ipv6_addr address;
    net_iface_ipv6_handle handle;
    net_iface_ipv6_addr_info info;
    net_iface_get_ipv6_preferred_addr(index, &address, &handle);
    ASSERT_EQ(net_iface_get_ipv6_addr_info(index, &info, handle), NET_IFACE_OK);
    // The server gives 1800 and 3600 s.
    EXPECT_NEAR(info.preferred_seconds, 1775, 5);
    EXPECT_NEAR(info.valid_seconds, 3575, 5);

    board.run_for(45s);
    EXPECT_THAT(preferred(), ElementsAre("fd00:7::100", "fd00:9::5", stateless)) << "deprecated";
    lan.advertise_router();
    board.run_for(2s);
    EXPECT_THAT(preferred(), ElementsAre("fd00:7::100", stateless, "fd00:9::5"));
    board.run_for(130s);
    EXPECT_THAT(preferred(), ElementsAre("fd00:7::100", "fd00:9::5"));

    board.run_for(1000s);
    net_iface_get_ipv6_addr_info(index, &info, handle);
    EXPECT_GT(info.preferred_seconds, 1000) << "renewed";
    net_iface_set_var_ipv6_enabled(index, false);
    board.run_for(10s);
    EXPECT_EQ(net_iface_get_ipv6_addr_info(index, &info, handle), NET_IFACE_FAIL);
}

TEST_F(Ipv6Config, gives_up_when_a_neighbour_has_its_link_local_address)
{
    ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV6_LOCAL_CONFIGURED, 10s));
    lan.occupied.insert(ip(link_local().c_str()));
    net_iface_set_var_ipv6_config_options(index, 0);
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV6_LOCAL_IN_USE, 10s));
    board.run_for(1s);
    EXPECT_EQ(link_local(), "::");
    EXPECT_TRUE(answers_ping());

    lan.occupied.clear();
    net_iface_set_var_ipv6_config_options(index, NET_IFACE_IPV6_OPTION_DHCPV6);
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV6_LOCAL_CONFIGURED, 10s));
}

TEST_F(Ipv6Config, goes_on_when_other_addresses_are_taken_or_unusable)
{
    use_static_address("fd00:9::5");
    lan.dhcp6.serves = true;
    lan.occupied = {ip("fd00:9::5"), lan.dhcp6.address};
    board.run_for(20s);
    lan.dhcp6.address = ip("ff02::1:3");  // a group
    board.run_for(20s);
    EXPECT_THAT(preferred(), IsEmpty());
    lan.dhcp6.address = ip("fd00:7::101");
    EXPECT_TRUE(wait_until([&] { return !preferred().empty(); }, 300s));
    EXPECT_THAT(preferred(), ElementsAre("fd00:7::101"));
}

TEST_F(Ipv6Config, takes_only_valid_names_from_the_server)
{
    const struct {
        const char *fqdn, *search, *hostname, *domain;
    } cases[] = {
        {"printer.six.test", "other.test", "printer", "six.test"},
        {"printer", "other.test", "printer", "other.test"},
        {"<b>.a\"b", "c d", "", ""},
    };
    lan.dhcp6.serves = true;
    for (const auto &[fqdn, search, hostname, domain] : cases) {
        lan.dhcp6.fqdn = fqdn;
        lan.dhcp6.domain = search;
        net_iface_var_restore_defaults(index, NET_IFACE_VAR_ALL);  // restarts the interface
        board.run_for(15s);
        ASSERT_THAT(preferred(), ElementsAre("fd00:7::100"));
        EXPECT_EQ(text(net_iface_get_dhcpv6_hostname), hostname);
        EXPECT_EQ(text(net_iface_get_dhcpv6_domain), domain);
    }
}

TEST_F(Ipv6Config, restarts_alone_and_leaves_ipv4_its_address)
{
    lan.dhcp6.serves = true;
    board.run_for(30s);
    take_events();
    net_iface_set_var_ipv6_config_options(index, 0);
    board.run_for(10s);
    EXPECT_THAT(take_events(), ElementsAre(NET_IFACE_EVENT_IPV6_LOCAL, NET_IFACE_EVENT_IPV6_GLOBAL,
                                           NET_IFACE_EVENT_IPV6_LOCAL))
        << "both go, and the link-local address comes back";
    EXPECT_EQ(lan.dhcp6.heard.back(), machine::dhcp6_server::release);
    EXPECT_THAT(preferred(), IsEmpty());
    EXPECT_TRUE(answers_ping());
}

TEST_F(Ipv6Config, swallows_no_change_of_ipv4_or_of_the_link)
{
    board.run_for(10s);
    run_command("net config 192.168.7.50 255.255.255.0");
    net_iface_set_var_ipv6_enabled(index, false);
    board.run_for(5s);
    lan.dhcp.address = ip("192.168.7.50");  // where answers_ping() looks for the printer
    EXPECT_TRUE(answers_ping());

    // The loss of the link is reported after 2.2 s: while the change of IPv6 is being carried out.
    board.ethernet().unplug();
    board.run_for(2s);
    take_events();
    net_iface_set_var_ipv6_enabled(index, true);
    board.run_for(5s);
    EXPECT_THAT(take_events(), ElementsAre(NET_IFACE_EVENT_RESET, NET_IFACE_EVENT_IPV4));
    board.ethernet().plug();
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV6_LOCAL_CONFIGURED, 10s));
    EXPECT_TRUE(answers_ping());
}
