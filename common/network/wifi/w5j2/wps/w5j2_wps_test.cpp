// What only this module's driver does; common/network/wps tests the rest with each module.
#include "common/network/wifi/w5j2/card/w5j2_fixture.h"
#include "common/network/wps/attributes.h"
#include "common/network/wps/wps.h"

namespace {

// An old access point doesn't say that somebody has told it a PIN.
TEST_F(w5j2_test, tries_its_pin_where_nobody_seems_to_wait)
{
    home.registrar().tell_pin("12345670");
    wps_message element;
    element.put_u8(WPS_VERSION, 0x10);
    element.put_u8(WPS_STATE, 2);
    machine::bytes silent = wps_ie_wrap(element.bytes());
    home.access_point().set_elements(silent, silent);
    run_command("wifi sta wps start pin 12345670");
    ASSERT_TRUE(wait_until([] { return !wifi_intf_is_wps_running(); }, 119s));
    EXPECT_EQ(wps_get_state(), WPS_STATE_SUCCESS);
    EXPECT_TRUE(has_address());
}

}  // namespace
