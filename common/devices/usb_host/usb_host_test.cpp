#include "common/devices/usb_host/usb_host_app.h"

#include "common/base/shell/cmd.h"
#include "common/devices/usb_host/usb_host_fixture.h"
#include "kits/board/bus.h"
#include "testing/command.h"

namespace {

constexpr std::uint32_t usbcmd = 0xFC001140, portsc1 = 0xFC001184;

class UsbHostApp : public usb_host_test {};

TEST_F(UsbHostApp, tells_observers_of_a_device)
{
    static std::vector<int> seen;
    usb_host_attach_observer(observer_create(1, [](Observer_t *, Subject_t *subject) {
        seen.push_back(usb_host_event_get_sub_event(subject));
    }));
    echo_module stranger;
    board.usb_host().plug(stranger);
    switch_module_on();
    ASSERT_TRUE(board.wait_until([] { return seen.size() == 1; }));
    board.usb_host().unplug();
    ASSERT_TRUE(board.wait_until([] { return seen.size() == 2; }));
    EXPECT_THAT(seen, testing::ElementsAre(0, 1));
}

TEST_F(UsbHostApp, tests_the_port_electrically)
{
    EXPECT_THAT(run_command("usb sqtest 0 8"), testing::HasSubstr("Usage"));
    EXPECT_THAT(run_command("usb sqtest 1 4"), testing::HasSubstr("Usage"));
    EXPECT_EQ(bus_read32(usbcmd) & 1, 1);
    EXPECT_THAT(run_command("usb sqtest 0 4"), testing::HasSubstr("SQ Test 4 on host 0"));
    EXPECT_EQ(bus_read32(usbcmd) & 1, 0);
    run_command("usb sqtest 0 1");
    EXPECT_EQ(bus_read32(portsc1) >> 16 & 0xF, 1);
}

}  // namespace
