// The Wi-Fi key, with each of the Wi-Fi modules.
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wps/module_fixture.h"
#include "common/panel/screens/ui_state.h"

namespace {

class WifiKey : public wps_module_test {
protected:
    void SetUp() override
    {
        wps_module_test::SetUp();
        ASSERT_TRUE(wait_until([] { return ui_idle_reached_get(); }));
    }

    // The panel tells what to do at the router, and takes no keys.
    static constexpr auto hint_time = 5s;

    bool lamp_blinks() { return order("panel").find("wifi blinks") != std::string::npos; }
};
INSTANTIATE_WITH_EACH_MODULE(WifiKey);

// A scan has the radio on for its own time, whatever the user has chosen.
TEST_P(WifiKey, joins_although_wifi_was_off)
{
    for (bool scans : {false, true}) {
        run_command("wifi disable");
        ASSERT_TRUE(wait_until(WlanIsPoweredOff, 30s));
        if (scans)
            run_command("wifi scan");
        order("press wifi long");
        home.registrar().press_button();
        EXPECT_TRUE(wait_for_address()) << scans;
        board.run_for(hint_time);
    }
}

TEST_P(WifiKey, joins_while_a_refused_passphrase_is_tried_again)
{
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase an-older-one");
    for (wifi_link_status_t link : {Link_Error, Link_Connecting})
        ASSERT_TRUE(wait_until([=] { return wifi_intf_get_sta_link_status() == link; }, 60s));
    order("press wifi long");
    home.registrar().press_button();
    EXPECT_TRUE(wait_for_address());
}

// Stands for a search that was begun in the menu, before a job or an error took the display.
TEST_P(WifiKey, ends_a_search_with_a_pin_and_leaves_the_station_on)
{
    for (const char *key : {"press stop", "press wifi long"}) {
        run_command("wifi sta wps start pin 12345670");
        board.run_for(5s);
        order(key);
        EXPECT_TRUE(ends_with(WPS_STATE_CANCEL, 15s)) << key;
        EXPECT_TRUE(wifi_intf_get_var(WIFI_INTF_STA, WIFI_IS_ENABLED)) << key;
    }
}

TEST_P(WifiKey, switches_wifi_on_for_the_setup_page)
{
    run_command("wifi disable");
    ASSERT_TRUE(wait_until(WlanIsPoweredOff, 30s));
    order("press wifi");
    EXPECT_TRUE(wait_until(WlanIsRadioOn));
}

TEST_P(WifiKey, tries_again_when_wps_has_failed)
{
    neighbours_router neighbour{board.air()};
    neighbour.registrar.press_button();
    home.registrar().press_button();
    for (int attempt = 0; attempt < 2; ++attempt) {
        order("press wifi long");
        ASSERT_TRUE(wait_until(wifi_intf_is_wps_running, 2s));
        EXPECT_TRUE(lamp_blinks());
        ASSERT_TRUE(ends_with(WPS_STATE_SESSION_OVERLAP));
        EXPECT_TRUE(wait_until([this] { return !lamp_blinks(); }, 2s));
        board.run_for(hint_time);
    }
}

}  // namespace
