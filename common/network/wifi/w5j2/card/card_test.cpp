// The driver and the module alone, without the Wi-Fi layer's services.
#include "common/network/wifi/w5j2/card/card.h"

#include "common/devices/usb_host/usb_host_fixture.h"
#include "machine/radio/w5j2/w5j2.h"

namespace {

class W5j2Card : public usb_host_test {
protected:
    void SetUp() override
    {
        usb_host_test::SetUp();
        w5j2_card_register();
        board.usb_host().plug(module);
        switch_module_on();
    }

    machine::w5j2 module{board.air(), {2, 0, 0, 0, 2, 1}};
};

TEST_F(W5j2Card, starts_the_firmware_and_both_interfaces)
{
    ASSERT_TRUE(board.wait_until([] { return dlan_adapter.hw_status == DLAN_READY; }, 10s));
    EXPECT_EQ(dlan_station().mac_addr, (wifi_address{2, 0, 0, 0, 2, 1}));
    EXPECT_NE(dlan_adapter.fw_release, 0u);
}

}  // namespace
