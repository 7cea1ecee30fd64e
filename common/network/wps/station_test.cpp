// The printer registers at machine/radio's access point, which has code of its own for that.
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wps/module_fixture.h"
#include "common/network/wps/wps_session.h"

namespace {

// Each test drives the printer by console commands and the router through `home`, while
// board.run_for() lets time pass between them.
class WpsStation : public wps_module_test {};
// GoogleTest runs a TEST_P only for the parameters of an instantiation, so the tests below depend
// on this line.
INSTANTIATE_WITH_EACH_MODULE(WpsStation);

// The printer starts ten seconds before the router's button is pressed, so the search has to go on
// until a registrar turns up.
TEST_P(WpsStation, joins_at_the_push_of_a_button)
{
    run_command("wifi sta wps start");
    board.run_for(10s);
    // Shows that the session was still waiting, and that the success below comes from the press.
    EXPECT_TRUE(wifi_intf_is_wps_running());
    home.registrar().press_button();
    ASSERT_TRUE(ends_with(WPS_STATE_SUCCESS));
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_STA, WIFI_WPA_PASSPHRASE), home.passphrase);
    EXPECT_TRUE(wait_for_address());
}

// As while somebody sets up the printer over its cable.
TEST_P(WpsStation, learns_the_network_beside_the_cable)
{
    board.ethernet().plug();
    // The session must start with the station already switched off by the cable, so the test waits
    // for that first. The cable stays plugged in to the end, and only the stored passphrase is
    // checked, not an address.
    ASSERT_TRUE(wait_until(wifi_sta_is_disabled_by_wired_link));
    home.registrar().press_button();
    run_command("wifi sta wps start");
    ASSERT_TRUE(ends_with(WPS_STATE_SUCCESS));
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_STA, WIFI_WPA_PASSPHRASE), home.passphrase);
}

// The module can't hear the network of the other band.
TEST_P(WpsStation, joins_the_network_of_its_own_band)
{
    // The registrar now hands over two networks in one session. The SSID checked below tells which
    // of them was stored.
    home.registrar().tell_also({"home-5G", "another-passphrase"});
    home.registrar().press_button();
    run_command("wifi sta wps start");
    ASSERT_TRUE(ends_with(WPS_STATE_SUCCESS));
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_STA, WIFI_SSID), home.name);
    EXPECT_TRUE(wait_for_address());
}

// The wrong PIN agrees with the right one in its first four digits, 1234, and differs in the last
// four, 0000 for 5670.
TEST_P(WpsStation, joins_with_the_right_pin_only)
{
    home.registrar().tell_pin("12345670");
    run_command("wifi sta wps start pin 12340000");
    ASSERT_TRUE(ends_with(WPS_STATE_FAILURE));
    // A failed exchange must leave nothing of the network in the settings.
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_STA, WIFI_WPA_PASSPHRASE), "");
    home.registrar().tell_pin("12345670");
    run_command("wifi sta wps start pin 12345670");
    ASSERT_TRUE(ends_with(WPS_STATE_SUCCESS));
    EXPECT_TRUE(wait_for_address());
}

TEST_P(WpsStation, ends_when_nobody_presses_the_button_or_the_user_cancels)
{
    // The lambda below captures nothing, and reaches the list because it is static.
    static std::vector<std::uint32_t> seconds_left;
    Observer_t observer{.update =
                            [](Observer_t *, Subject_t *wps) {
                                if (wps_get_event(wps) == WPS_STATE_PROCESSING)
                                    seconds_left.push_back(wps_get_event_value(wps));
                            },
                        .subject_observer_oid_key = WPS_EVENT_ID};
    wps_attach_observer(&observer);
    run_command("wifi sta wps start");
    // Ten seconds more than wps_walk_time_s. This is an EXPECT, which goes on after a failure, so
    // that the observer on this stack is detached in any case.
    EXPECT_TRUE(ends_with(WPS_STATE_TIMEOUT, 130s));
    wps_detach_observer(&observer);
    ASSERT_GE(seconds_left.size(), wps_walk_time_s - 1);
    // The countdown subtracts before it reports, so 120 seconds begin with 119. The last report
    // may be 1 instead of 0, when the driver ends the search before the final tick.
    EXPECT_EQ(seconds_left.front(), wps_walk_time_s - 1);
    EXPECT_LE(seconds_left.back(), 1u);

    run_command("wifi sta wps start");
    board.run_for(5s);
    run_command("wifi sta wps cancel");
    EXPECT_TRUE(ends_with(WPS_STATE_CANCEL, 1s));
}

// Start and cancel follow each other at once, while the radio is off. The 20 seconds after that
// show that no session begins late, and that the state stays cancelled.
TEST_P(WpsStation, can_be_cancelled_before_the_radio_is_on)
{
    run_command("wifi disable");
    ASSERT_TRUE(wait_until(WlanIsPoweredOff, 30s));
    run_command("wifi sta wps start");
    run_command("wifi sta wps cancel");
    EXPECT_FALSE(wifi_intf_is_wps_running());
    board.run_for(20s);
    EXPECT_FALSE(wifi_intf_is_wps_running());
    EXPECT_EQ(wps_get_state(), WPS_STATE_CANCEL);
}

// The module disappears in the middle of the search. The session must be over within 10 seconds,
// long before the walk time would end it.
TEST_P(WpsStation, ends_with_the_module)
{
    run_command("wifi sta wps start");
    board.run_for(10s);
    board.usb_host().unplug();
    EXPECT_TRUE(wait_until([] { return !wifi_intf_is_wps_running(); }, 10s));
}

// One PIN has seven digits and the other nine. The failure must come within 5 seconds, not after a
// search.
TEST_P(WpsStation, refuses_a_pin_of_another_length)
{
    for (const char *command :
         {"wifi sta wps start pin 1234567", "wifi sta wps start pin 123456701"}) {
        run_command(command);
        EXPECT_TRUE(ends_with(WPS_STATE_FAILURE, 5s)) << command;
    }
}

// Both buttons are pressed before the session starts, so it must end with an overlap and not pick
// one of the two.
TEST_P(WpsStation, refuses_to_choose_between_two_routers)
{
    neighbours_router neighbour{board.air()};
    neighbour.registrar.press_button();
    home.registrar().press_button();
    run_command("wifi sta wps start");
    EXPECT_TRUE(ends_with(WPS_STATE_SESSION_OVERLAP));
}

// It may be looking for that network, or in the middle of a handshake.
TEST_P(WpsStation, leaves_the_network_that_it_is_joining)
{
    // The delays start the session at different moments of joining. Each pass writes the old
    // passphrase again, which isn't the router's, so an address can only come from the newly
    // learned one.
    for (auto delay : {1s, 2s, 5s, 8s, 11s}) {
        SCOPED_TRACE(delay.count());
        run_command("wifi sta ssid home");
        run_command("wifi sta wpa_passphrase old-passphrase");
        board.run_for(delay);
        home.registrar().press_button();
        run_command("wifi sta wps start");
        ASSERT_TRUE(ends_with(WPS_STATE_SUCCESS));
        EXPECT_TRUE(wait_for_address());
    }
}

// It says that its button was pressed, and knows nothing of it yet.
TEST_P(WpsStation, waits_for_a_router_that_cannot_serve_it_yet)
{
    wps_message element;
    element.put_u8(WPS_VERSION, wps_version);
    element.put_u8(WPS_STATE, wps_configured);
    element.put_u8(WPS_SELECTED_REGISTRAR, 1);
    // The element promises a registrar for the button, while the registrar itself has been told a
    // PIN.
    element.put_u16(WPS_DEV_PASSWORD_ID, WPS_PASSWORD_BUTTON);
    machine::bytes pressed = wps_ie_wrap(element.bytes());
    home.registrar().tell_pin("12345670");
    home.access_point().set_elements(pressed, pressed);
    run_command("wifi sta wps start");
    // After 40 seconds with such a router the session must still be running, so that the real
    // press can complete it.
    board.run_for(40s);
    ASSERT_TRUE(wifi_intf_is_wps_running());
    home.registrar().press_button();
    EXPECT_TRUE(ends_with(WPS_STATE_SUCCESS));
}

// A second active registrar counts as an overlap only if it waits for the button too. This one
// waits for a PIN, and home must be chosen.
TEST_P(WpsStation, passes_over_a_router_that_waits_for_a_pin)
{
    neighbours_router neighbour{board.air()};
    neighbour.registrar.tell_pin("12345670");
    home.registrar().press_button();
    run_command("wifi sta wps start");
    ASSERT_TRUE(ends_with(WPS_STATE_SUCCESS));
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_STA, WIFI_SSID), home.name);
}

TEST_P(WpsStation, returns_to_its_old_network_after_a_failure)
{
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    ASSERT_TRUE(wait_for_address());
    home.registrar().tell_pin("12345670");
    run_command("wifi sta wps start pin 12340000");
    ASSERT_TRUE(ends_with(WPS_STATE_FAILURE));
    // The settings still name the old network, and the end of the station's session asks for them
    // to be applied again.
    EXPECT_TRUE(wait_for_address());
}

// The station loses its router during a guest's session. It must find the way back once that
// session is over, for which 130 seconds leave room beyond the walk time.
TEST_P(WpsStation, comes_back_while_a_guest_may_register)
{
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    ASSERT_TRUE(wait_for_address());
    run_command("wifi uap wps start");
    board.run_for(5s);
    home.access_point().stop();
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }, 60s));
    home.access_point().start(home.settings());
    ASSERT_TRUE(wait_until([] { return !wifi_intf_is_wps_running(); }, 130s));
    EXPECT_TRUE(wait_for_address());
}

}  // namespace
