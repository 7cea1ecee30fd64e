// module_fixture.h: the whole printer with one of the Wi-Fi modules, and no cable. Each test runs
// with every module.
#pragma once

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wps/wps.h"
#include "machine/radio/modules.h"
#include "testing/command.h"
#include "testing/wifi_fixture.h"

// Another router. Its button can be pressed too, or a PIN told to it.
struct neighbours_router {
    explicit neighbours_router(machine::air &around) : radio{around, {2, 0, 0, 0, 9, 9}, {}}
    {
        radio.start({.name = "next door", .channel = 11});
    }

    machine::access_point_mac radio;
    machine::wps_registrar registrar{radio, {"next door", "somebody-else"}};
};

class wps_module_test : public wifi_test,
                        public testing::WithParamInterface<machine::module_model> {
protected:
    void SetUp() override
    {
        board.ethernet().unplug();
        board.usb_host().plug(*module);
        wifi_test::SetUp();
        ASSERT_TRUE(wait_until(WlanIsRadioOn));
    }

    // Waits for the end of Wi-Fi Protected Setup.
    bool ends_with(wps_state_t state, std::chrono::seconds limit = 60s)
    {
        bool has_ended = wait_until([] { return !wifi_intf_is_wps_running(); }, limit);
        EXPECT_EQ(wps_get_state(), state);
        return has_ended && wps_get_state() == state;
    }

    std::unique_ptr<machine::usb_module> module = GetParam().make(board.air(), {2, 0, 0, 0, 2, 1});
};

#define INSTANTIATE_WITH_EACH_MODULE(suite)                                                        \
    INSTANTIATE_TEST_SUITE_P(, suite, testing::ValuesIn(machine::module_models()),                 \
                             [](const auto &each) { return std::string{each.param.name}; })
