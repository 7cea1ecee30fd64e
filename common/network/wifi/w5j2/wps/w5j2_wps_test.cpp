// What only this module's driver does; common/network/wps tests the rest with each module.
#include "common/network/wifi/keys/eapol_key.h"
#include "common/network/wifi/w5j2/card/w5j2_fixture.h"
#include "common/network/wps/eap_wsc.h"
#include "common/network/wps/wps.h"

namespace {

// An old access point doesn't say that somebody has told it a PIN.
TEST_F(w5j2_test, tries_its_pin_where_nobody_seems_to_wait)
{
    home.registrar().tell_pin("12345670");
    wps_message element;
    element.put_u8(WPS_VERSION, wps_version);
    element.put_u8(WPS_STATE, wps_configured);
    machine::bytes silent = wps_ie_wrap(element.bytes());
    home.access_point().set_elements(silent, silent);
    run_command("wifi sta wps start pin 12345670");
    // The access point forgets the PIN after two minutes.
    ASSERT_TRUE(wait_until([] { return !wifi_intf_is_wps_running(); }, 119s));
    EXPECT_EQ(wps_get_state(), WPS_STATE_SUCCESS);
    EXPECT_TRUE(wait_for_address());
}

TEST_F(w5j2_test, looks_for_two_more_minutes_when_it_is_asked_again)
{
    run_command("wifi sta wps start");
    board.run_for(60s);
    run_command("wifi sta wps start");
    board.run_for(100s);
    ASSERT_TRUE(wifi_intf_is_wps_running());
    EXPECT_TRUE(wait_until([] { return !wifi_intf_is_wps_running(); }, 40s));
    EXPECT_EQ(wps_get_state(), WPS_STATE_TIMEOUT);
}

// The module has just started, and gets the name of the printer's own network only later.
TEST_F(w5j2_test, waits_for_guests_from_the_start)
{
    run_command("wifi uap wps start");
    board.run_for(30s);
    EXPECT_TRUE(wifi_intf_is_wps_running());
}

// The registrar asks for the printer's identity again and again, and never begins to register it.
TEST_F(w5j2_test, leaves_a_registrar_that_only_asks_who_it_is)
{
    wps_message element;
    element.put_u8(WPS_VERSION, wps_version);
    element.put_u8(WPS_SELECTED_REGISTRAR, 1);
    element.put_u16(WPS_DEV_PASSWORD_ID, WPS_PASSWORD_BUTTON);
    machine::bytes waiting = wps_ie_wrap(element.bytes());
    machine::access_point_mac curious{board.air(), {2, 0, 0, 0, 9, 9}, {}};
    curious.start({.name = "curious", .beacon_elements = waiting, .response_elements = waiting});

    run_command("wifi sta wps start");
    unsigned seconds = 0;
    for (; seconds < 250 && wifi_intf_is_wps_running(); ++seconds) {
        for (const machine::guest_status &guest : curious.stations()) {
            machine::bytes request(guest.address.begin(), guest.address.end());
            machine::append(request, curious.address());
            machine::append(request,
                            machine::bytes{machine::type_eapol >> 8, machine::type_eapol & 0xFF});
            machine::append(request, eapol_write(EAPOL_EAP, eap_identity_packet(EAP_REQUEST, 1)));
            curious.send(request);
        }
        board.run_for(1s);
    }
    // The printer gives this registrar up after two minutes, and then doesn't look for another.
    EXPECT_GT(seconds, 120u);
    EXPECT_LT(seconds, 250u);
    EXPECT_EQ(wps_get_state(), WPS_STATE_TIMEOUT);
}

}  // namespace
