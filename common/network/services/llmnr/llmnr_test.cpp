#include "common/network/interface/net_iface_vars.h"
#include "common/network/services/support/datagram_fixture.h"
#include "common/settings/oid/oid_names.h"

namespace {

class Llmnr : public datagram_test {
protected:
    std::vector<dns_message> resolve(const std::string &name, dns_type type = dns_a,
                                     const char *to = "224.0.0.252")
    {
        return ask(group(to, 5355), dns_message{.id = 7, .questions = {{dns_name{name}, type}}});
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
    EXPECT_EQ(resolve("ATTIC").size(), 1);
    oid_set_uint32(OID_NETWORK_LLMNR_ENABLED, 0, 0);
    board.run_for(50ms);
    EXPECT_TRUE(resolve("attic").empty());
}

}  // namespace
