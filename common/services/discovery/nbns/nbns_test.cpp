#include <gmock/gmock.h>

#include "common/network/interface/net_iface_vars.h"
#include "common/network/sockets/datagram_fixture.h"
#include "common/services/discovery/nbns/nbns_message.h"
#include "common/settings/oid/oid_names.h"

namespace {

// "ATTIC" and "*" as they are sent: each half of a byte as a letter from 'A' on.
const dns_name attic{"EBFEFEEJEDCACACACACACACACACACAAA"};
const dns_name anybody{"CKAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA"};

// The flags of messages.
constexpr std::uint16_t broadcast_query = dns_flag_recursion_desired | nbns_flag_broadcast;
constexpr std::uint16_t broadcast_registration = nbns_op_registration | broadcast_query;
constexpr std::uint16_t registered = dns_flag_response | nbns_op_registration |
                                     dns_flag_authoritative | dns_flag_recursion_desired |
                                     dns_flag_recursion_available;
constexpr std::uint16_t name_is_active = registered | nbns_rcode_name_is_active;

class Nbns : public datagram_test {
protected:
    void use_name_server()
    {
        unsigned index = net_iface_main_index();
        net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_MANUAL);
        net_iface_set_var_ipv4_wins_addr(index, tm_ipv4(192, 168, 7, 1));
        board.run_for(30s);
    }

    // Returns the first registration request.
    machine::datagram rename_to_attic()
    {
        oid_set_string(OID_NETWORK_HOST_NAME, 0, "attic");
        std::optional<machine::datagram> request;
        EXPECT_TRUE(wait_until([&] {
            for (const machine::datagram &sent : sent_from(137)) {
                if (!request && dns_read_message(sent.data)->questions.at(0).name == attic)
                    request = sent;
            }
            return request.has_value();
        }));
        return request.value();
    }

    // Lets the printer have the name for 600 s, unless the flags say otherwise.
    void reply(const machine::datagram &request, std::uint16_t flags)
    {
        dns_message asked = *dns_read_message(request.data);
        asked.additionals.at(0).ttl = 600;
        post(lan.printer(137), dns_write_message({asked.id, flags, {}, asked.additionals}), 137);
        board.run_for(2s);
    }

    std::vector<dns_message> query(std::uint16_t flags = broadcast_query)
    {
        return ask({machine::broadcast_mac, machine::ip("192.168.7.255"), 137},
                   dns_message{9, flags, {{attic, nbns_type_address}}});
    }
};

TEST_F(Nbns, claims_its_name_by_broadcast_and_then_answers_and_defends_it)
{
    EXPECT_EQ(rename_to_attic().to.address, machine::ip("192.168.7.255"));
    EXPECT_THAT(query(), testing::Each(testing::Property(&dns_message::is_response, false)));
    board.run_for(2s);
    EXPECT_EQ(query().at(0).answers.at(0).data, std::string(2, '\0') + own_ipv4);
    EXPECT_EQ(query(broadcast_registration).at(0).flags & dns_rcode_mask,
              nbns_rcode_name_is_active);

    auto status =
        ask(lan.printer(137), dns_write_message({.questions = {{anybody, nbns_type_node_status}}}));
    EXPECT_THAT(as_text(status.at(0).data), testing::HasSubstr("\1ATTIC          "));
}

TEST_F(Nbns, leaves_a_name_that_another_host_defends)
{
    oid_set_uint32(OID_NETWORK_LLMNR_ENABLED, 0, 0);  // which leads to that name, too
    const machine::datagram request = rename_to_attic();
    EXPECT_TRUE(host_has_link_name("attic"));
    reply(request, name_is_active);
    EXPECT_TRUE(query().empty());
    EXPECT_FALSE(host_has_link_name("attic"));
}

TEST_F(Nbns, registers_with_the_name_server_and_refreshes_in_time)
{
    use_name_server();
    machine::datagram request = rename_to_attic();
    EXPECT_EQ(request.to.address, lan.server.address);
    reply(request, registered);
    EXPECT_EQ(query().size(), 1);
    board.run_for(290s);  // it refreshes the name after half of its time
    EXPECT_TRUE(sent_from(137).empty());
    board.run_for(10s);
    EXPECT_EQ(sent_from(137).at(0).to.address, lan.server.address);
}

TEST_F(Nbns, registers_with_a_name_server_that_starts_later)
{
    use_name_server();
    rename_to_attic();
    board.run_for(10s);
    EXPECT_EQ(query().size(), 1) << "no server answers, so it has claimed the name by broadcast";

    lan.datagrams.clear();
    board.run_for(10min);
    std::vector<machine::datagram> sent = sent_from(137);
    ASSERT_FALSE(sent.empty());
    EXPECT_EQ(sent.back().to.address, lan.server.address);
    EXPECT_EQ(query().size(), 1);
}

}  // namespace
