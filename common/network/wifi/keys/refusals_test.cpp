// A neighbour's network has the same name as the user's, and a stronger signal.
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wps/module_fixture.h"

namespace {

class TwinNetworks : public wps_module_test {
protected:
    void SetUp() override
    {
        wps_module_test::SetUp();
        machine::access_point_settings settings = home.settings();
        settings.channel = 11;
        settings.security.passphrase = "another-network";
        twin.start(settings);
    }

    void join(const char *passphrase)
    {
        run_command("wifi sta ssid home");
        run_command((std::string{"wifi sta wpa_passphrase "} + passphrase).c_str());
    }

    static constexpr int signal_dbm = -30;  // "home" has -45
    machine::access_point_mac twin{board.air(), {2, 0, 0, 0, 9, 9}, {}, signal_dbm};
};
INSTANTIATE_WITH_EACH_MODULE(TwinNetworks);

TEST_P(TwinNetworks, dont_keep_the_printer_from_its_own)
{
    join(home.passphrase);
    EXPECT_TRUE(wait_for_address());
    EXPECT_FALSE(wifi_sta_get_bad_passphrase());

    // The router restarts.
    home.access_point().stop();
    board.run_for(60s);
    EXPECT_FALSE(wlan_sta_is_connected());
    EXPECT_FALSE(wifi_sta_get_bad_passphrase());
    home.access_point().start(home.settings());
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 90s));
}

TEST_P(TwinNetworks, leave_a_wrong_passphrase_to_blame)
{
    join("wrong-everywhere");
    EXPECT_TRUE(wait_until(wifi_sta_get_bad_passphrase, 90s));
}

}  // namespace
