#include "common/devices/usb_host/usb_host_app.h"

#include "common/base/shell/cmd.h"
#include "common/devices/config/usb_config.h"
#include "common/devices/usb_host/usb_host_fixture.h"
#include "common/devices/usb_host/usb_host_parts.h"
#include "kits/board/bus.h"
#include "kits/usb_host/registers.h"
#include "testing/command.h"

namespace {

std::uint32_t read_register(std::uint32_t offset)
{
    return bus_read32(usb_host_config().block_config->base + offset);
}

bool is_running()
{
    return read_register(usbcmd) & usbcmd_run;
}

std::uint32_t port_test_mode()
{
    return read_register(portsc1) >> portsc1_test_shift & 0xF;
}

class UsbHostApp : public usb_host_test {};

TEST_F(UsbHostApp, tells_observers_of_a_device)
{
    static std::vector<int> seen;
    constexpr std::uint32_t any_key = 1;
    usb_host_attach_observer(observer_create(any_key, [](Observer_t *, Subject_t *subject) {
        seen.push_back(usb_host_event_get_sub_event(subject));
    }));
    bulk_module stranger;
    board.usb_host().plug(stranger);
    switch_module_on();
    ASSERT_TRUE(board.wait_until([] { return seen.size() == 1; }));
    board.usb_host().unplug();
    ASSERT_TRUE(board.wait_until([] { return seen.size() == 2; }));
    EXPECT_THAT(seen, testing::ElementsAre(USB_HOST_ATTACHED, USB_HOST_REMOVED));
}

// There is only host 0, and the test modes go from 1 to 7.
TEST_F(UsbHostApp, tests_the_port_electrically)
{
    EXPECT_THAT(run_command("usb sqtest 0 8"), testing::HasSubstr("Usage"));
    EXPECT_THAT(run_command("usb sqtest 1 4"), testing::HasSubstr("Usage"));
    EXPECT_TRUE(is_running());
    EXPECT_THAT(run_command("usb sqtest 0 4"), testing::HasSubstr("SQ Test 4 on host 0"));
    EXPECT_FALSE(is_running());
    run_command("usb sqtest 0 1");
    EXPECT_EQ(port_test_mode(), 1);
}

}  // namespace
