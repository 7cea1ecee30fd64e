// What clients are answered, without a network.
#include "common/base/memory/memory.h"
#include "common/network/dhcp_server/client_fixture.h"
#include "common/network/dhcp_server/leases.h"
#include "common/network/dhcp_server/requests.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "testing/board_fixture.h"
#include "testing/mutations.h"

namespace {

constexpr dhcp_message_type no_reply{};

constexpr std::uint32_t address(std::uint8_t host)
{
    return tm_ipv4(192, 168, 223, host);
}

class DhcpLeases : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        wifi_events_init();
        ASSERT_TRUE(leases.dhcpd_initDatabase(settings));
    }

    // `from` is the sender's address, and `sent_to` then where the reply goes.
    std::optional<dhcp_reply> ask(const std::string &message, std::uint32_t from = 0)
    {
        std::uint8_t reply[dhcpd_message_size];
        sent_to = from;
        std::size_t size = dhcpd_process_request(leases, as_byte_span(message), reply, sent_to);
        if (size == 0)
            return std::nullopt;
        dhcp_reply read{as_text({reply, size})};
        EXPECT_TRUE(read.is_whole);
        return read;
    }

    std::uint32_t offered_to(const dhcp_client &client)
    {
        std::optional<dhcp_reply> reply = ask(client.message(DHCPDISCOVER));
        return reply ? reply->address : 0;
    }

    std::optional<dhcp_reply> take(const dhcp_client &client, std::uint32_t wanted)
    {
        return ask(client.message(DHCPREQUEST, {{option_server, dhcp_address(address(1))},
                                                {option_requested_address, dhcp_address(wanted)}}));
    }
    std::optional<dhcp_reply> reboot(const dhcp_client &client, std::uint32_t wanted)
    {
        return ask(client.message(DHCPREQUEST, {{option_requested_address, dhcp_address(wanted)}}));
    }
    std::optional<dhcp_reply> renew(const dhcp_client &client, std::uint32_t wanted)
    {
        return ask(client.message(DHCPREQUEST, {}, wanted), wanted);
    }

    static dhcp_message_type type_of(const std::optional<dhcp_reply> &reply)
    {
        return reply ? reply->type() : no_reply;
    }

    // The grace lasts as long as a lease, and 180 s.
    void end_restart_grace() { board.run_for(2000s); }

    void reserve(std::uint8_t host, const dhcp_client &client)
    {
        const auto hw_addr = client.hw_addr();
        dhcpd_reservation_t reservation{.ip_index = host, .hw_addr_len = hw_addr.size()};
        std::ranges::copy(hw_addr, reservation.hw_addr_data);
        leases.load_reservations({&reservation, 1});
    }

    // 100 addresses from 192.168.223.100 on, for 1800 s each.
    dhcpd_info_t settings = net_dhcpd_oem_get_config();
    dhcpd_leases leases;
    std::uint32_t sent_to = 0;
    const dhcp_client one{1}, two{2};
};

TEST_F(DhcpLeases, are_offered_with_what_the_client_asks_for)
{
    const std::string wanted{option_router, option_subnet_mask, option_dns, option_lease_time,
                             option_domain_name};
    dhcp_reply reply = ask(one.message(DHCPDISCOVER, {{option_wanted_options, wanted}})).value();
    EXPECT_EQ(reply.type(), DHCPOFFER);
    EXPECT_EQ(reply.xid, dhcp_client::first_xid + one.number);
    EXPECT_EQ(reply.address, address(100));
    EXPECT_EQ(reply.lease_s(), 1800u);
    EXPECT_EQ(reply.options.at(option_subnet_mask), dhcp_address(tm_ipv4(255, 255, 255, 0)));
    EXPECT_EQ(reply.options.at(option_server), dhcp_address(address(1)));
    EXPECT_EQ(reply.options.size(), 4u) << "these, and the message's type";
    EXPECT_EQ(sent_to, 0u);
}

TEST_F(DhcpLeases, keep_an_offer_for_20_seconds)
{
    EXPECT_EQ(offered_to(one), address(100));
    EXPECT_EQ(offered_to(two), address(101));
    EXPECT_EQ(type_of(take(two, address(100))), DHCPNAK);
    board.run_for(21s);
    EXPECT_EQ(offered_to(dhcp_client{3}), address(100));
    EXPECT_EQ(type_of(take(one, address(100))), DHCPNAK);
}

// The server starts again, and its clients don't notice.
TEST_F(DhcpLeases, outlive_a_new_range)
{
    take(one, address(110));
    settings.startAddress = address(110);
    settings.numAddresses = 20;
    ASSERT_TRUE(leases.dhcpd_initDatabase(settings));
    EXPECT_EQ(offered_to(two), address(111));
    EXPECT_EQ(type_of(renew(one, address(110))), DHCPACK);
    settings.startAddress = address(112);
    ASSERT_TRUE(leases.dhcpd_initDatabase(settings));
    EXPECT_EQ(type_of(renew(one, address(110))), DHCPNAK);
}

TEST_F(DhcpLeases, end_when_another_server_is_chosen)
{
    offered_to(one);
    EXPECT_FALSE(
        ask(one.message(DHCPREQUEST, {{option_server, dhcp_address(tm_ipv4(10, 0, 0, 1))}})));
    EXPECT_EQ(offered_to(two), address(100));
}

TEST_F(DhcpLeases, go_on_when_they_are_renewed)
{
    take(one, address(100));
    board.run_for(1700s);
    std::optional<dhcp_reply> renewed = renew(one, address(100));
    EXPECT_EQ(type_of(renewed), DHCPACK);
    EXPECT_EQ(renewed->lease_s(), 1800u);
    EXPECT_EQ(sent_to, address(100));
    board.run_for(1700s);
    EXPECT_EQ(reboot(one, address(100))->lease_s(), 100u);
    EXPECT_EQ(type_of(renew(two, address(100))), DHCPNAK);
}

// An address of another network may have the same last byte.
TEST_F(DhcpLeases, hold_for_whole_addresses)
{
    take(one, address(100));
    EXPECT_EQ(type_of(renew(one, tm_ipv4(10, 0, 0, 100))), DHCPNAK);
    EXPECT_EQ(type_of(reboot(one, tm_ipv4(10, 0, 0, 100))), DHCPNAK);
    ask(one.message(DHCPRELEASE, {}, tm_ipv4(10, 0, 0, 100)));
    EXPECT_EQ(offered_to(two), address(101));
    ask(one.message(DHCPRELEASE, {}, address(100)));
    EXPECT_EQ(offered_to(dhcp_client{3}), address(100));
}

TEST_F(DhcpLeases, offer_the_full_time_to_a_client_that_returns_late)
{
    take(one, address(100));
    board.run_for(3000s);
    dhcp_reply reply = ask(one.message(DHCPDISCOVER)).value();
    EXPECT_EQ(reply.address, address(100));
    EXPECT_EQ(reply.lease_s(), 1800u);
}

TEST_F(DhcpLeases, survive_the_printers_restart)
{
    EXPECT_EQ(type_of(renew(one, address(150))), DHCPACK);
    EXPECT_EQ(type_of(reboot(two, address(151))), DHCPACK);
    EXPECT_EQ(type_of(reboot(two, address(150))), no_reply);
    end_restart_grace();
    EXPECT_EQ(type_of(renew(dhcp_client{3}, address(152))), DHCPNAK);
    EXPECT_EQ(type_of(reboot(dhcp_client{3}, address(152))), no_reply);
}

TEST_F(DhcpLeases, avoid_a_declined_address)
{
    take(one, address(100));
    ask(two.message(DHCPDECLINE, {{option_requested_address, dhcp_address(address(100))}}));
    EXPECT_EQ(offered_to(one), address(100));
    ask(one.message(DHCPDECLINE, {{option_requested_address, dhcp_address(address(100))}}));
    EXPECT_EQ(offered_to(one), address(101));
    EXPECT_EQ(type_of(take(one, address(100))), DHCPNAK);
}

TEST_F(DhcpLeases, are_left_for_others_by_a_client_that_declines_them_all)
{
    for (int i = 0; i < 100; ++i)
        ask(one.message(DHCPDECLINE, {{option_requested_address, dhcp_address(offered_to(one))}}));
    std::uint32_t offer = offered_to(two);
    EXPECT_NE(offer, 0u);
    EXPECT_EQ(type_of(take(two, offer)), DHCPACK);
}

TEST_F(DhcpLeases, take_over_expired_ones_when_all_are_given)
{
    for (std::uint8_t number = 0; number < 100; ++number)
        EXPECT_EQ(type_of(take(dhcp_client{number}, address(100 + number))), DHCPACK);
    const dhcp_client late{200};
    EXPECT_EQ(offered_to(late), 0u);
    board.run_for(1000s);
    for (std::uint8_t number = 0; number < 99; ++number)
        renew(dhcp_client{number}, address(100 + number));
    board.run_for(1000s);
    EXPECT_EQ(offered_to(late), address(199));
}

TEST_F(DhcpLeases, keep_reserved_addresses_for_their_clients)
{
    reserve(100, one);
    EXPECT_EQ(offered_to(two), address(101));
    EXPECT_EQ(type_of(take(two, address(100))), DHCPNAK);
    dhcp_reply reply = ask(one.message(DHCPDISCOVER, {{option_client_id, "some name"}})).value();
    EXPECT_EQ(reply.address, address(100));
    EXPECT_EQ(reply.lease_s(), 1800u);
    EXPECT_EQ(type_of(take(one, address(100))), DHCPACK);
    board.run_for(3000s);
    for (std::uint8_t number = 3; number < 103; ++number)
        EXPECT_NE(offered_to(dhcp_client{number}), address(100));
    EXPECT_EQ(offered_to(one), address(100)) << "also after the lease";
}

// The new owner waits until the lease is over, and the old one gets no further.
TEST_F(DhcpLeases, move_when_their_address_is_reserved_for_another)
{
    take(two, address(100));
    reserve(100, one);
    EXPECT_EQ(offered_to(one), address(101));
    EXPECT_EQ(type_of(renew(two, address(100))), DHCPNAK);
    EXPECT_NE(offered_to(two), address(100));
    board.run_for(2000s);
    EXPECT_EQ(offered_to(one), address(100));
}

TEST_F(DhcpLeases, refuse_a_pool_outside_the_network)
{
    settings.startAddress = address(250);
    settings.numAddresses = 10;
    EXPECT_FALSE(leases.dhcpd_initDatabase(settings));
    settings.startAddress = tm_ipv4(192, 168, 1, 100);
    EXPECT_FALSE(leases.dhcpd_initDatabase(settings));
}

TEST_F(DhcpLeases, are_not_told_to_who_only_asks_for_settings)
{
    dhcp_reply reply =
        ask(one.message(DHCPINFORM,
                        {{option_wanted_options, {option_subnet_mask, option_lease_time}}},
                        address(150)))
            .value();
    EXPECT_EQ(reply.type(), DHCPACK);
    EXPECT_EQ(reply.address, 0u);
    EXPECT_FALSE(reply.options.contains(option_lease_time));
    EXPECT_EQ(sent_to, address(150));
    EXPECT_FALSE(ask(one.message(DHCPINFORM)));
}

TEST_F(DhcpLeases, treat_an_empty_client_identifier_as_missing)
{
    EXPECT_EQ(ask(one.message(DHCPDISCOVER, {{option_client_id, ""}}))->address, address(100));
    EXPECT_EQ(ask(two.message(DHCPDISCOVER, {{option_client_id, ""}}))->address, address(101));
    EXPECT_EQ(offered_to(one), address(100));
}

TEST_F(DhcpLeases, ignore_damaged_messages)
{
    const std::string good = one.message(DHCPDISCOVER);
    auto with = [&](std::size_t at, char value) {
        std::string bad = good;
        bad[at] = value;
        return bad;
    };
    EXPECT_FALSE(ask(good.substr(0, 239))) << "no whole cookie";
    EXPECT_FALSE(ask(with(0, 2))) << "a reply";
    EXPECT_FALSE(ask(with(2, 16))) << "a long hardware address";
    EXPECT_FALSE(ask(with(236, 0))) << "no cookie";
    EXPECT_FALSE(ask(with(241, 4))) << "a message type that leads past the end";
    EXPECT_FALSE(ask(one.message(DHCPDISCOVER, {{option_overload, "\1"}}))) << "options elsewhere";
    EXPECT_TRUE(ask(good.substr(0, good.size() - 1))) << "without an end";
}

TEST_F(DhcpLeases, withstand_any_request)
{
    constexpr std::uint32_t leeway = 100'000;  // bytes that the leases may hold at the end
    mutator damage;
    const std::string own = dhcp_address(address(1));
    std::uint32_t free_memory = 0;
    const unsigned rounds = mutation_rounds(20'000);
    for (unsigned round = 0; round < rounds; ++round) {
        auto number = static_cast<std::uint8_t>(damage.below(256));
        auto type = static_cast<dhcp_message_type>(1 + damage.below(8));
        std::string wanted = dhcp_address(address(static_cast<std::uint8_t>(damage.below(256))));
        dhcp_options options{
            {option_host_name, "phone"},
            {option_wanted_options, {option_subnet_mask, option_router, option_lease_time}},
            {option_client_id, std::string(number, 'x')}};
        if (damage.below(2))
            options[option_requested_address] = wanted;
        if (damage.below(2))
            options[option_server] = own;
        ask(damage(dhcp_client{number}.message(type, options, damage.below(2) ? address(150) : 0)));
        if (round == rounds / 2)
            free_memory = mem_get_free_size();
    }
    EXPECT_GE(mem_get_free_size() + leeway, free_memory);
    end_restart_grace();  // and all leases
    EXPECT_NE(offered_to(one), 0u);
}

}  // namespace
