#include "common/network/dhcp_server/dhcp_server.h"

#include <optional>
#include <set>

#include "common/base/text/str.h"
#include "common/network/dhcp_server/client_fixture.h"
#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/settings/oid/oid_names.h"
#include "kits/tcpip/ipv4.h"
#include "testing/network_fixture.h"
#include "testing/oid_values.h"

using testing::HasSubstr;

namespace {

// --- on the cable, where there is room for many clients

class DhcpServer : public network_test {
protected:
    void SetUp() override
    {
        network_test::SetUp();
        dhcpd_var_change(
            [](dhcpd_info_t &info) { str_copy(info.iface, sizeof info.iface, "NetDrvr"); });
        run_command("dhcpd enable");
        board.run_for(100ms);
    }

    void send(const dhcp_client &client, dhcp_message_type type, const dhcp_options &options = {})
    {
        std::string message = client.message(type, options);
        lan.send(machine::datagram{{client.hw_addr(), machine::ip("0.0.0.0"), 68},
                                   {machine::broadcast_mac, machine::ip("255.255.255.255"), 67},
                                   {message.begin(), message.end()}});
    }

    // By the client's number.
    std::map<unsigned, dhcp_reply> take_replies()
    {
        std::map<unsigned, dhcp_reply> replies;
        for (const machine::datagram &each : std::exchange(lan.datagrams, {})) {
            if (each.from.port != 67)
                continue;
            EXPECT_EQ(each.to.address, machine::ip("255.255.255.255"));
            dhcp_reply reply{as_text(each.data)};
            replies.emplace(reply.xid - dhcp_client::first_xid, reply);
        }
        return replies;
    }
};

TEST_F(DhcpServer, serves_100_clients_at_once)
{
    std::set<std::uint32_t> addresses;
    std::map<unsigned, dhcp_reply> offers;
    for (int attempt = 0; attempt < 3 && offers.size() < 100; ++attempt) {
        for (std::uint8_t number = 0; number < 100; ++number) {
            if (!offers.contains(number))
                send(dhcp_client{number}, DHCPDISCOVER);
        }
        board.run_for(2s);
        offers.merge(take_replies());
    }
    ASSERT_EQ(offers.size(), 100u);
    for (const auto &[number, reply] : offers)
        send(dhcp_client{static_cast<std::uint8_t>(number)}, DHCPREQUEST,
             {{option_requested_address, dhcp_address(reply.address)},
              {option_server, reply.options.at(option_server)}});
    board.run_for(2s);
    for (const auto &[number, reply] : take_replies()) {
        EXPECT_EQ(reply.type(), DHCPACK);
        addresses.insert(reply.address);
    }
    EXPECT_EQ(addresses.size(), 100u);
    EXPECT_THAT(run_command("dhcpd info"), HasSubstr("(100) 192.168.223.199"));
}

TEST_F(DhcpServer, shows_names_that_would_control_the_terminal_as_text)
{
    send(dhcp_client{1}, DHCPDISCOVER, {{option_host_name, "\x1B[2Jphone\n"}});
    board.run_for(100ms);
    EXPECT_THAT(run_command("dhcpd info"), HasSubstr("(.[2Jphone.)"));
}

TEST_F(DhcpServer, gives_addresses_of_a_new_range_at_once)
{
    run_command("dhcpd range 10 20");
    board.run_for(100ms);
    send(dhcp_client{1}, DHCPDISCOVER);
    board.run_for(100ms);
    EXPECT_EQ(take_replies().at(1).address, tm_ipv4(192, 168, 223, 10));
}

TEST_F(DhcpServer, starts_again_after_settings_that_it_could_not_use)
{
    run_command("dhcpd range 10 20");
    dhcpd_var_change([](dhcpd_info_t &info) { info.startAddress = tm_ipv4(10, 0, 0, 1); });
    run_command("dhcpd disable");
    run_command("dhcpd enable");
    board.run_for(100ms);
    EXPECT_FALSE(dhcpd_server_is_running());
    run_command("dhcpd range 10 20");
    run_command("dhcpd enable");
    board.run_for(100ms);
    EXPECT_TRUE(dhcpd_server_is_running());
    send(dhcp_client{1}, DHCPDISCOVER);
    board.run_for(100ms);
    EXPECT_EQ(take_replies().at(1).address, tm_ipv4(192, 168, 223, 10));
}

TEST_F(DhcpServer, keeps_its_settings_in_order)
{
    // Without a good range, the command only shows the one that there is.
    EXPECT_THAT(run_command("dhcpd range 20 20"), HasSubstr("100,199"));
    EXPECT_THAT(run_command("dhcpd range 5 256"), HasSubstr("100,199"));
    EXPECT_THAT(run_command("dhcpd range 10 20"), HasSubstr("10,20"));
    // A letter O, and an index beyond 255.
    for (const char *line : {"dhcpd range 10 2O", "dhcpd reserve_list_add 261 02:00:00:00:00:05"})
        EXPECT_THAT(run_command(line), HasSubstr("Usage")) << line;
    EXPECT_THAT(run_command("dhcpd server_addr 255.255.255.255"), HasSubstr("192.168.223.1\n"));
    EXPECT_THAT(run_command("dhcpd server_addr 10.0.0.1"), HasSubstr("10.0.0.1\n"));
    EXPECT_EQ(text_of(OID_WIFI_UAP_DHCP_START_ADDR), "10.0.0.10");
    EXPECT_EQ(text_of(OID_WIFI_UAP_DHCP_END_ADDR), "10.0.0.20");

    // An index or an address that has an entry is refused with the words for a full list.
    for (const char *refused : {"5 02:00:00:00:00:09", "6 02:00:00:00:00:05"}) {
        run_command("dhcpd reserve_list_flush");
        EXPECT_THAT(run_command("dhcpd reserve_list_add 5 02:00:00:00:00:05"), HasSubstr("Add"));
        EXPECT_THAT(run_command((std::string{"dhcpd reserve_list_add "} + refused).c_str()),
                    HasSubstr("full"));
    }
    for (int index = 11; index < 18; ++index)  // seven more fill the list
        run_command(("dhcpd reserve_list_add " + std::to_string(index) +
                     " 02:00:00:00:00:" + std::to_string(index))
                        .c_str());
    EXPECT_THAT(run_command("dhcpd reserve_list_add 19 02:00:00:00:00:19"), HasSubstr("full"));
    run_command("dhcpd reserve_list_remove 5");
    EXPECT_THAT(run_command("dhcpd reserve_list_add 19 02:00:00:00:00:19"), HasSubstr("Add"));
    EXPECT_THAT(run_command("dhcpd info"), HasSubstr("10.0.0.19 - MAC Address 02:00:00:00:00:19"));
}

// --- in the air

class OwnNetwork : public arvo2100_test {
protected:
    void SetUp() override
    {
        arvo2100_test::SetUp();
        run_command("wifi uap security open");
        ASSERT_TRUE(wait_until([] { return arvo_access_point().join_status == ARVO_AP_STARTED; }));
        board.run_for(10s);  // the new setting starts the network anew
        ASSERT_TRUE(wait_until([] { return arvo_access_point().join_status == ARVO_AP_STARTED; }));
        phone.emplace(board.air(), 3);
        ASSERT_TRUE(join(*phone, std::string{as_text(arvo_access_point().config.name())}, ""));
    }

    // Asks with the stack's own DHCP client. 0 when it gets none.
    std::uint32_t get_address()
    {
        tm_interface *interface = phone->stack.interface();
        tfOpenInterface(interface);
        tfDhcpUserStart(interface, [](tm_interface *, int) {});
        if (!wait_until([=] { return tfDhcpUserGetBootEntry(interface).has_value(); }, 30s))
            return 0;
        tm_boot_entry lease = *tfDhcpUserGetBootEntry(interface);
        tfFinishOpenInterface(interface, lease.address, lease.mask);
        return lease.address;
    }

    std::optional<wifi_phone> phone;
};

TEST_F(OwnNetwork, gives_its_guests_addresses)
{
    static wifi_uap_client joined;
    Observer_t observer;
    observer.update = [](Observer_t *, Subject_t *subject) {
        joined = wifi_intf_uap_get_event(subject).client;
    };
    wifi_intf_uap_attach(&observer);
    EXPECT_EQ(get_address(), tm_ipv4(192, 168, 223, 100));
    EXPECT_EQ(joined.ipv4_addr, tm_ipv4(192, 168, 223, 100));
    EXPECT_EQ(joined.mac_addr, phone->address);
    test_socket web =
        test_socket::connect({.ipv4 = tm_ipv4(192, 168, 223, 1), .port = 80}, phone->name.c_str());
    web.write("GET / HTTP/1.0\r\n\r\n");
    EXPECT_THAT(web.read_to_end(), testing::StartsWith("HTTP/1."));
    wifi_intf_uap_detach(&observer);
}

TEST_F(OwnNetwork, moves_with_the_servers_address)
{
    run_command("dhcpd server_addr 10.1.2.3");
    board.run_for(10s);
    EXPECT_EQ(get_address(), tm_ipv4(10, 1, 2, 100));
    std::uint32_t own = 0;
    net_iface_get_ipv4_addr(net_iface_enum_to_index(net_iface_access_point_slot), &own);
    EXPECT_EQ(own, tm_ipv4(10, 1, 2, 3));
}

}  // namespace
