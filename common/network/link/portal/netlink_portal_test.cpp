#include "common/network/link/portal/netlink_portal.h"

#include "common/devices/ethernet/eth_frame.h"
#include "common/network/dns/dns_message.h"
#include "common/network/interface/net_iface.h"
#include "common/network/link/net_link.h"
#include "testing/network_fixture.h"

namespace {

constexpr std::size_t ipv4_header_size = 20, udp_header_size = 8, dns_header_size = 12;

class Portal : public network_test {
protected:
    void SetUp() override
    {
        network_test::SetUp();
        net_link_config_set_portal_enabled(true);
        lan.datagrams.clear();
    }

    static dns_message question(std::string_view name)
    {
        return {.id = 0x1234, .questions = {{dns_name{name}, dns_a}}};
    }

    machine::frame query(const dns_message &message, const char *server = "8.8.8.8") const
    {
        machine::endpoint client = lan.server;
        client.port = 40000;
        return machine::write_frame(
            machine::datagram{client, {{}, machine::ip(server), 53}, dns_write_message(message)});
    }

    static bool passes(machine::frame_view frame)
    {
        return netlink_portal_check_frame(net_iface_main_index(), frame);
    }

    std::vector<machine::datagram> answers()
    {
        board.run_for(100ms);
        return std::exchange(lan.datagrams, {});
    }
};

TEST_F(Portal, answers_for_every_name)
{
    EXPECT_FALSE(passes(query(question("www.example.com"))));
    std::vector<machine::datagram> sent = answers();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].from.port, 53);
    EXPECT_EQ(sent[0].to.port, 40000);
    dns_message answer = dns_read_message(sent[0].data).value();
    EXPECT_EQ(answer.id, 0x1234);
    EXPECT_EQ(answer.flags,
              dns_flag_response | dns_flag_recursion_desired | dns_flag_recursion_available);
    ASSERT_EQ(answer.answers.size(), 1u);
    EXPECT_EQ(answer.answers[0].name, dns_name{"www.example.com"});
    EXPECT_EQ(answer.answers[0].ttl, 1u);
    EXPECT_EQ(answer.answers[0].data, dns_address_data(tm_ipv4(192, 168, 7, 20)))
        << "the printer's";
}

// A phone that asks for both kinds of address waits until both questions are answered.
TEST_F(Portal, tells_who_asks_for_an_ipv6_address_that_there_is_none)
{
    dns_message message = question("www.example.com");
    message.questions[0].type = dns_aaaa;
    EXPECT_FALSE(passes(query(message)));
    std::vector<machine::datagram> sent = answers();
    ASSERT_EQ(sent.size(), 1u);
    dns_message answer = dns_read_message(sent[0].data).value();
    ASSERT_EQ(answer.questions.size(), 1u);
    EXPECT_EQ(answer.questions[0].type, dns_aaaa);
    EXPECT_TRUE(answer.answers.empty());
}

TEST_F(Portal, leaves_other_frames_to_the_stack)
{
    machine::frame frame = query(question("www.example.com"));
    EXPECT_TRUE(passes(query(question("a"), "fe80::1"))) << "by IPv6";
    constexpr std::size_t headers_size = ETH_HEADER_SIZE + ipv4_header_size + udp_header_size;
    EXPECT_TRUE(passes(std::span{frame}.first(headers_size - 2))) << "cut off in the UDP header";
    constexpr std::size_t low_byte_of_port = ETH_HEADER_SIZE + ipv4_header_size + 3;
    frame[low_byte_of_port] = 54;
    EXPECT_TRUE(passes(frame)) << "another port";
    net_link_config_set_portal_enabled(false);
    EXPECT_TRUE(passes(query(question("www.example.com"))));
    EXPECT_TRUE(answers().empty());
}

TEST_F(Portal, gives_no_answer_to_long_or_damaged_names)
{
    // name(4) has 108 bytes with the lengths of its labels, and is the longest that gets an answer.
    const std::string label(50, 'x');
    auto name = [&](std::size_t rest) {
        return label + "." + label + "." + std::string(rest, 'y');
    };
    EXPECT_FALSE(passes(query(question(name(4)))));
    EXPECT_FALSE(passes(query(question(name(5)))));
    machine::frame damaged = query(question("www.example.com"));
    constexpr std::size_t length_of_first_label =
        ETH_HEADER_SIZE + ipv4_header_size + udp_header_size + dns_header_size;
    damaged[length_of_first_label] = 60;
    EXPECT_FALSE(passes(damaged));
    std::vector<machine::datagram> sent = answers();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].data.size(), 140u) << "the longest answer";
}

}  // namespace
