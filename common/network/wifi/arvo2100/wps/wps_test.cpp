// The printer registers at machine/radio's access point, which has code of its own for that.
#include "common/network/wps/wps.h"

#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/settings/wifi_settings.h"

namespace {

class Arvo2100Wps : public arvo2100_test {
protected:
    bool ends_with(wps_state_t state, std::chrono::seconds limit = 60s)
    {
        bool has_ended = wait_until([] { return !wifi_intf_is_wps_running(); }, limit);
        EXPECT_EQ(wps_get_state(), state);
        return has_ended && wps_get_state() == state;
    }
};

TEST_F(Arvo2100Wps, joins_at_the_push_of_a_button)
{
    run_command("wifi sta wps start");
    board.run_for(10s);
    EXPECT_TRUE(wifi_intf_is_wps_running());
    home.registrar().press_button();
    ASSERT_TRUE(ends_with(WPS_STATE_SUCCESS));
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_STA, WIFI_WPA_PASSPHRASE), home.passphrase);
    EXPECT_TRUE(has_address());
}

TEST_F(Arvo2100Wps, joins_with_the_right_pin_only)
{
    home.registrar().tell_pin("12345670");
    run_command("wifi sta wps start pin 12340000");
    ASSERT_TRUE(ends_with(WPS_STATE_FAILURE));
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_STA, WIFI_WPA_PASSPHRASE), "");
    home.registrar().tell_pin("12345670");
    run_command("wifi sta wps start pin 12345670");
    ASSERT_TRUE(ends_with(WPS_STATE_SUCCESS));
    EXPECT_TRUE(has_address());
}

TEST_F(Arvo2100Wps, ends_when_nobody_presses_the_button)
{
    run_command("wifi sta wps start");
    EXPECT_TRUE(ends_with(WPS_STATE_TIMEOUT, 130s));
    run_command("wifi sta wps start");
    board.run_for(5s);
    run_command("wifi sta wps cancel");
    EXPECT_TRUE(ends_with(WPS_STATE_CANCEL, 1s));
}

TEST_F(Arvo2100Wps, refuses_to_choose_between_two_routers)
{
    machine::access_point_mac other{board.air(), {2, 0, 0, 0, 9, 9}, {}};
    other.start({.name = "next door", .channel = 11});
    machine::wps_registrar button{other, {"next door", "somebody-else"}};
    button.press_button();
    home.registrar().press_button();
    run_command("wifi sta wps start");
    EXPECT_TRUE(ends_with(WPS_STATE_SESSION_OVERLAP));
}

}  // namespace
