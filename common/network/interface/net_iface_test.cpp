/*
 * Checks the interface from outside, on a test board whose cable, DHCP server and router the tests
 * control. Most tests let the interface obtain its address with settle(), change a setting or the
 * surroundings, let time pass with run_for(), and then compare the collected events, the console
 * output or the values read back. Time matters, because a changed setting takes effect through a
 * delayed restart and not within the call of the setter. Smaller suites cover links that replace
 * each other, the start of applications, and settings that are kept from one run to the next.
 */
#include "common/network/applications/net_app.h"
#include "common/network/interface/interface_fixture.h"
#include "common/network/link/scripted_link_fixture.h"
#include "common/settings/oid/oid_names.h"
#include "testing/command.h"
#include "testing/oid_values.h"
#include "testing/power_fixture.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;

// The stack's loopback has the index 1, and the only interface 2.
class NetIface : public interface_test {
protected:
    // Leaves the interface configured and the list of events empty, so that a test sees only what
    // it causes itself. A failed ASSERT ends just this function: the calling test goes on, with
    // the old events still in the list.
    void settle()
    {
        board.run_for(30s);
        ASSERT_TRUE(has(NET_IFACE_STATUS_IPV4_CONFIGURED));
        take_events();
    }
};

// --- the link and the settings

TEST_F(NetIface, follows_the_cable)
{
    settle();
    board.ethernet().unplug();
    board.run_for(3s);
    // The order is part of the expectation: one reset first, then one event for each kind of
    // address that has been lost.
    EXPECT_THAT(take_events(),
                ElementsAre(NET_IFACE_EVENT_RESET, NET_IFACE_EVENT_IPV4, NET_IFACE_EVENT_IPV6_LOCAL,
                            NET_IFACE_EVENT_IPV6_GLOBAL));
    EXPECT_FALSE(net_iface_network_available());
    EXPECT_EQ(ipv4(), "0.0.0.0");
    EXPECT_THAT(run_command("net info NetDrvr"), HasSubstr("not open/up"));

    board.ethernet().plug();
    EXPECT_TRUE(wait_for(NET_IFACE_STATUS_IPV4_CONFIGURED, 3s));
    EXPECT_TRUE(answers_ping());
}

TEST_F(NetIface, announces_a_new_host_name_without_a_restart)
{
    // A lambda without captures can reach only static variables, so the record of the calls has to
    // be static.
    static std::vector<unsigned> reregistered;
    net_iface_set_hostname_hook([](unsigned slot) { reregistered.push_back(slot); });
    settle();
    // The interface still takes its name from another source, so the name in use is the same
    // before and after this call, and nothing is announced.
    net_iface_set_var_hostname(index, "a-name-that-is-too-long");
    board.run_for(3s);
    EXPECT_THAT(take_events(), IsEmpty()) << "the manual name isn't in use";

    net_iface_set_var_hostname_origin(index, NET_IFACE_ORIGIN_MANUAL);
    board.run_for(3s);
    // A name that is too long is accepted and cut: 23 characters go in and 15 come out.
    EXPECT_EQ(text(net_iface_get_hostname), "a-name-that-is-");
    EXPECT_THAT(take_events(), ElementsAre(NET_IFACE_EVENT_IPV4));
    // The hook is given the slot, which is 0 for the main interface, and not the index 2.
    EXPECT_THAT(reregistered, ElementsAre(0));
}

TEST_F(NetIface, restarts_although_the_host_name_changes_next)
{
    settle();
    // Requests a restart. The two changes of the name follow before it has happened and must not
    // replace it with a mere announcement.
    net_iface_set_var_ipv4_enabled(index, false);
    net_iface_set_var_hostname(index, "office");
    net_iface_set_var_hostname_origin(index, NET_IFACE_ORIGIN_MANUAL);
    board.run_for(3s);
    EXPECT_FALSE(has(NET_IFACE_STATUS_IPV4_CONFIGURED));
}

TEST_F(NetIface, does_not_restart_for_an_unchanged_or_withdrawn_setting)
{
    settle();
    // IPv4 is enabled already, so the setter succeeds without a notification.
    net_iface_set_var_ipv4_enabled(index, true);
    board.run_for(3s);
    // Both of these calls change the stored value, so each one asks for a restart, although the
    // value ends as it began. Cancelling the timer then drops the restart that is pending.
    net_iface_set_var_ipv4_enabled(index, false);
    net_iface_set_var_ipv4_enabled(index, true);
    net_iface_timer_cancel(index);
    board.run_for(3s);
    EXPECT_THAT(take_events(), IsEmpty());
}

TEST_F(NetIface, falls_back_from_the_servers_name_to_the_manual_and_the_default_one)
{
    // No lease and no manual name exist yet, so the default name is the only one left.
    net_iface_set_var_hostname_origin(index, NET_IFACE_ORIGIN_DHCPV4);
    EXPECT_THAT(text(net_iface_get_hostname), MatchesRegex("Brivan-[0-9A-F]{6}"));
    net_iface_set_var_hostname(index, "office");
    // Not a valid host name, so the lease's name is passed over and the manual one is used.
    lan.dhcp.host_name = "<script>";
    settle();
    EXPECT_EQ(text(net_iface_get_hostname), "office");

    lan.dhcp.host_name = "given";
    // The domain needn't differ from its default for this, as restoring asks for a restart in any
    // case.
    net_iface_var_restore_defaults(index, NET_IFACE_VAR_DOMAIN);  // restarts, for a new lease
    settle();
    net_iface_origin origin;
    net_iface_get_hostname_origin(index, &origin);
    EXPECT_EQ(origin, NET_IFACE_ORIGIN_DHCPV4);
    EXPECT_EQ(text(net_iface_get_hostname), "given");
}

TEST_F(NetIface, refuses_invalid_settings)
{
    // Each name is tried as a host name and as a domain. Only a domain may contain dots, also at
    // its end but not at its beginning, and the empty text is valid for both.
    const struct {
        const char *name;
        bool is_hostname, is_domain;
    } cases[] = {
        {"", true, true},     {"a_b-9", true, true}, {"a.b", false, true},
        {"a.", false, true},  {".a", false, false},  {"-a", false, false},
        {"a_", false, false}, {"a b", false, false}, {"\xE4", false, false},
    };
    for (const auto &[name, is_hostname, is_domain] : cases) {
        EXPECT_EQ(net_iface_set_var_hostname(index, name) == NET_IFACE_OK, is_hostname) << name;
        EXPECT_EQ(net_iface_set_var_domain(index, name) == NET_IFACE_OK, is_domain) << name;
    }
    // One past the last enumerator, and so the smallest value that is_valid() refuses.
    constexpr net_iface_origin no_origin{NET_IFACE_ORIGIN_DHCPV6 + 1};
    EXPECT_EQ(net_iface_set_var_hostname_origin(index, no_origin), NET_IFACE_FAIL);
    EXPECT_EQ(net_iface_set_var_domain_origin(index, no_origin), NET_IFACE_FAIL);
    EXPECT_EQ(net_iface_set_var_ipv6_addr(index, {.prefix_len = 129}), NET_IFACE_FAIL);
    // Servers are counted from 0, so 2 is the first number out of range.
    constexpr unsigned third_server = 2;
    EXPECT_EQ(net_iface_set_var_ipv4_dns_addr(index, third_server, tm_ipv4(192, 168, 7, 2)),
              NET_IFACE_OUT_OF_RANGE);
    // 1 is refused although the stack knows it: the loopback isn't an interface with settings.
    for (unsigned unknown : {0, 1, 3})
        EXPECT_EQ(net_iface_var_restore_defaults(unknown, NET_IFACE_VAR_ALL), NET_IFACE_NOT_FOUND);
}

// --- observers

TEST_F(NetIface, lets_an_observer_remove_the_next_one)
{
    static std::vector<std::uintptr_t> called;
    static net_iface_event_node *second;
    auto note = [](std::uint32_t, std::uintptr_t number) {
        called.push_back(number);
        // The first observer called removes the second node and leaves null behind, so the later
        // calls pass null.
        net_iface_unregister_event_cb(std::exchange(second, nullptr));
    };
    net_iface_register_event_cb(index, NET_IFACE_EVENT_IPV4, note, 1);
    second = net_iface_register_event_cb(index, NET_IFACE_EVENT_IPV4, note, 2);
    net_iface_register_event_cb(index, NET_IFACE_EVENT_IPV4, note, 3);
    // Registered for another event, so the number 4 must not turn up.
    net_iface_register_event_cb(index, NET_IFACE_EVENT_DOWN_PENDING, note, 4);
    settle();
    // The newest observer is called first: 3 removes 2, and the walk has to go on to 1 without
    // touching the removed node.
    EXPECT_THAT(called, ElementsAre(3, 1));
}

// --- commands and OIDs

TEST_F(NetIface, shows_itself_on_the_console)
{
    settle();
    EXPECT_THAT(run_command("net info"),
                AllOf(HasSubstr("  ethernet: 02:b7:1a:"), HasSubstr("IP Address : 127.0.0.1\n"),
                      HasSubstr("      IP Address : 192.168.7.20\n"
                                "      Subnet Mask: 255.255.255.0\n"
                                "      Gateway    : 192.168.7.1\n"
                                "      DNS Srvr(s): 192.168.7.1\n")));
    EXPECT_THAT(run_command("net info LOOPBACK"), Not(HasSubstr("MAC")));
    EXPECT_THAT(run_command("net ipv6 2"), HasSubstr("IPv6 enabled on iface 2"));
    EXPECT_THAT(run_command("net ipv4 9 enable"), HasSubstr("no interface 9"));
    // A number followed by other characters is refused as a whole and not read as 2.
    EXPECT_THAT(run_command("net ipv4 2nd disable"), HasSubstr("Usage"));
    run_command("net ping 192.168.7.1");
    EXPECT_THAT(board.take_console(), HasSubstr("NET: ping last"));
    EXPECT_THAT(run_command("net stat"), AllOf(HasSubstr("ARP Table:"), HasSubstr("192.168.7.1")));
}

TEST_F(NetIface, is_read_and_set_by_oids)
{
    oid_controller_init();
    net_iface_oids_init();
    // Set before the interface settles, so that it finds both the DHCPv6 server and the router's
    // advertisements while it configures itself.
    lan.dhcp6.serves = lan.router.advertises = true;
    settle();
    EXPECT_EQ(text_of(OID_NETWORK_IPV4_ADDRESS, index), "192.168.7.20");
    EXPECT_EQ(text_of(OID_NETWORK_IPV6_DHCPV6_ADDRESS), "fd00:7::100");
    EXPECT_THAT(text_of(OID_NETWORK_IPV6_STATELESS_ADDRESS), HasSubstr("fd00:7::b7"));
    EXPECT_THAT(text_of(OID_NETWORK_MAC_ADDRESS), MatchesRegex("02:B7:1A(:[0-9A-F]{2}){3}"));
    std::uint32_t number;
    // The loopback's index is skipped, so that a walk goes on to 2, whereas an index past the last
    // interface ends the walk.
    EXPECT_EQ(oid_get_uint32(OID_NETWORK_STATUS, 1, &number), OID_SKIP);
    EXPECT_EQ(oid_get_uint32(OID_NETWORK_STATUS, 3, &number), OID_NO_MORE);

    // Neither malformed text nor an address that no host can have, such as loopback or multicast,
    // may be stored.
    for (const char *address : {"", "0.0.0.0", "127.0.0.1", "224.0.0.1", "1.2.3.256", "name"})
        EXPECT_EQ(oid_set_string(OID_NETWORK_IPV4_ADDRESS, 0, address), OID_ERROR) << address;
    // The one bits of a mask must be contiguous.
    EXPECT_EQ(oid_set_string(OID_NETWORK_IPV4_SUBNET_MASK, 0, "255.0.255.0"), OID_ERROR);
    EXPECT_EQ(oid_set_string(OID_NETWORK_IPV4_ADDRESS, 0, "192.168.7.1"),
              net_iface_oid_address_in_use)
        << "the gateway has it";

    EXPECT_EQ(oid_set_string(OID_NETWORK_IPV4_ADDRESS, 0, "192.168.7.50"), 0);
    EXPECT_EQ(oid_set_string(OID_NETWORK_IPV4_DEFAULT_GATEWAY, 0, "0.0.0.0"), 0);
    EXPECT_EQ(oid_set_uint32(OID_NETWORK_IPV4_CONFIG_METHOD, 0, NET_IFACE_IPV4_OPTION_MANUAL), 0);
    EXPECT_EQ(oid_set_string(OID_NETWORK_HOST_NAME, 0, "office"), 0);
    settle();
    lan.dhcp.address = machine::ip("192.168.7.50");  // where answers_ping() looks for the printer
    EXPECT_TRUE(answers_ping());
    EXPECT_EQ(text_of(OID_NETWORK_HOST_NAME), "office");
}

// --- links that take over

class NetIfaceWithWifi : public board_test {};

TEST_F(NetIfaceWithWifi, reopens_on_the_link_that_takes_over)
{
    start_power_manager();
    net_iface_init(scripted_links);
    // Three links make two interfaces: Ethernet and WLAN share one, and the uAP has its own.
    ASSERT_EQ(net_iface_get_count(), 2u);
    scripted_wlan::report(NET_LINK_EVENT_UP);
    board.run_for(5s);
    scripted_ethernet::report(NET_LINK_EVENT_UP);
    scripted_uap::report(NET_LINK_EVENT_UP);
    board.run_for(10s);
    // The WLAN opens while it is the only link that is up. When Ethernet comes up as well, the
    // WLAN is closed before Ethernet is opened, as both serve the same interface. The uAP opens
    // independently of them.
    EXPECT_THAT(link_requests, ElementsAre("WLAN open", "uap open", "WLAN close", "ethernet open"));
    EXPECT_THAT(run_command("net info uAP_drvr"), HasSubstr("IP Address : 192.168.223.1\n"));
}

// --- applications

class NetApp : public board_test {};

// Messages sent before the start are kept until the applications are initialized. The expected
// calls are thus 2 and 1 from the two `init` functions, newest first, and then 9. The 8 is
// dropped, since the second application has no message function.
TEST_F(NetApp, starts_the_newest_application_first_and_then_delivers_messages)
{
    static std::vector<std::uint32_t> calls;
    const net_app_func_table first = {
        .init = [] { calls.push_back(1); },
        .message = [](std::uint32_t, std::uint32_t,
                      std::uint32_t value) { calls.push_back(value); }};
    const net_app_func_table second = {.init = [] { calls.push_back(2); }};  // ignores messages
    net_app_handle_t first_handle, second_handle;
    net_app_register("first", &first, &first_handle);
    net_app_register("second", &second, &second_handle);
    net_app_send_msg(second_handle, 0, 0, 8);
    net_app_send_msg(first_handle, 0, 0, 9);
    start_network_core();
    board.run_for(1s);
    EXPECT_THAT(calls, ElementsAre(2, 1, 9));
}

// --- stored settings

class NetIfaceSettings : public power_test {};

// Each call of run() is one period of power. The first stores a name, and the second finds it
// again and then resets the settings.
TEST_F(NetIfaceSettings, outlive_the_power_until_they_are_reset)
{
    auto hostname = [](unsigned index) {
        char name[NET_IFACE_HOSTNAME_SIZE];
        net_iface_get_var_hostname(index, name, sizeof name);
        return std::string{name};
    };
    run([&](test_board &board) {
        unsigned index = start_network_core();
        // The next run is another process, and finds the default name in the domain.
        net_iface_set_var_domain(index, hostname(index).c_str());
        net_iface_set_var_hostname(index, "office");
        board.run_for(2s);
    });
    run([&](test_board &) {
        unsigned index = start_network_core();
        char first_default[NET_IFACE_DOMAINNAME_SIZE];
        // Read before the reset, because the domain is a stored setting itself and wouldn't
        // outlast it.
        net_iface_get_var_domain(index, first_default, sizeof first_default);
        EXPECT_EQ(hostname(index), "office");
        nvram_reset_all(NVRAM_RESET_4);
        EXPECT_EQ(hostname(index), first_default) << "the MAC address has stayed";
    });
}
