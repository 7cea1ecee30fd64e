#include "machine/radio/networks.h"

#include "testing/wifi_test.h"

namespace {

class HomeNetwork : public wifi_test {};

TEST_F(HomeNetwork, lets_a_phone_reach_the_printer_at_the_cable)
{
    wifi_phone phone{board.air(), 3};
    ASSERT_TRUE(join(phone, machine::home_network::name, machine::home_network::passphrase));
    phone.stack.configure("192.168.7.3");
    test_socket web_site = connect(phone, 80);
    web_site.write("GET / HTTP/1.0\r\n\r\n");
    EXPECT_THAT(web_site.read_to_end(), testing::StartsWith("HTTP/"));
}

}  // namespace
