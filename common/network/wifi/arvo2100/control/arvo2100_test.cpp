#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"

#include <random>

namespace {

class Arvo2100 : public arvo2100_test {};

TEST_F(Arvo2100, lists_the_networks_around)
{
    std::string list = run_command("wifi scan");
    EXPECT_THAT(list, testing::HasSubstr("home"));
}

TEST_F(Arvo2100, joins_an_open_network)
{
    machine::neighbour_networks neighbours{board.air()};
    run_command("wifi sta security open");
    run_command("wifi sta ssid cafe");
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 30s));
}

}  // namespace
