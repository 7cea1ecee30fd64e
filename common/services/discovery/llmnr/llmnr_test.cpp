#include "common/network/interface/net_iface_vars.h"
#include "common/network/sockets/datagram_fixture.h"
#include "common/settings/oid/oid_names.h"

namespace {

constexpr std::uint16_t tentative = 0x0100;
constexpr auto rename_time = 2100ms;  // the interface announces a new name after two seconds

class Llmnr : public datagram_test {
protected:
    std::vector<dns_message> resolve(const std::string &name, dns_type type = dns_a,
                                     const char *to = "224.0.0.252")
    {
        return ask(group(to, 5355), dns_message{.id = 7, .questions = {{dns_name{name}, type}}});
    }

    // Gives the printer a name, and answers the query with which it checks that. `flags` is 0, or
    // `tentative` for a host that still checks the name itself.
    void claim(const char *name, std::uint16_t flags)
    {
        lan.datagrams.clear();
        ASSERT_EQ(oid_set_string(OID_NETWORK_HOST_NAME, 0, name), 0);
        board.run_for(rename_time);
        dns_message response = dns_messages(sent_from(5355)).at(0);
        response.flags = dns_flag_response | flags;
        post(lan.printer(5355), dns_write_message(response), 5355);
        board.run_for(5s);
    }
};

TEST_F(Llmnr, gives_the_addresses_of_its_own_name_over_both_protocols)
{
    host_identity self = current_host_identity();
    for (const char *to : {"224.0.0.252", "ff02::1:3"}) {
        EXPECT_EQ(resolve(self.name, dns_a, to).at(0).answers.at(0).data, own_ipv4);
        EXPECT_EQ(resolve(self.name, dns_aaaa, to).at(0).answers.at(0).data,
                  dns_address_data(self.ipv6.at(0)));
    }
    EXPECT_TRUE(resolve(self.name, dns_txt).at(0).answers.empty());
    EXPECT_TRUE(resolve("another").empty());
}

TEST_F(Llmnr, follows_the_host_name_and_its_switch)
{
    ASSERT_EQ(oid_set_string(OID_NETWORK_HOST_NAME, 0, "attic"), 0);
    board.run_for(rename_time);
    EXPECT_TRUE(resolve("ATTIC").at(0).flags & tentative);
    board.run_for(3s);
    EXPECT_FALSE(resolve("ATTIC").at(0).flags & tentative);
    oid_set_uint32(OID_NETWORK_LLMNR_ENABLED, 0, 0);
    board.run_for(50ms);
    EXPECT_TRUE(resolve("attic").empty());
}

TEST_F(Llmnr, leaves_a_name_to_its_owner_until_that_has_gone)
{
    // NetBIOS would claim the name too, and host_has_link_name() knows the names of both.
    oid_set_uint32(OID_NETWORK_NETBIOS_ENABLED, 0, 0);
    claim("attic", 0);
    EXPECT_TRUE(resolve("attic").empty());
    EXPECT_FALSE(host_has_link_name("attic"));
    board.run_for(30s);
    EXPECT_EQ(resolve("attic").size(), 1);
    EXPECT_TRUE(host_has_link_name("attic"));
}

TEST_F(Llmnr, gives_way_to_a_lower_address_that_checks_the_same_name)
{
    claim("attic", tentative);
    EXPECT_TRUE(resolve("attic").empty());
}

}  // namespace
