// w5j2_fixture.h: the whole printer with a W5J2, and no cable.
#pragma once

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/wifi_intf.h"
#include "machine/radio/w5j2/w5j2.h"
#include "testing/command.h"
#include "testing/wifi_fixture.h"

// The module, which also tells the test what is asked of it.
struct observed_w5j2 : machine::w5j2 {
    using w5j2::w5j2;

    void suspend(bool suspended) override
    {
        if (suspended)
            ++suspensions;
        w5j2::suspend(suspended);
    }

    bool take(unsigned endpoint, std::span<const std::uint8_t> transfer) override
    {
        if (!is_unanswering)
            return w5j2::take(endpoint, transfer);
        if (endpoint == machine::w5j2_command_port)
            asked.assign(transfer.begin(), transfer.end());
        return true;
    }

    unsigned suspensions = 0;
    // When it is set, the module only notes the last command, and the test can answer it.
    bool is_unanswering = false;
    machine::bytes asked;  // the transfer with that command
};

// The module has started when a test begins.
class w5j2_test : public wifi_test {
protected:
    void SetUp() override
    {
        board.ethernet().unplug();
        board.usb_host().plug(module);
        wifi_test::SetUp();
        ASSERT_TRUE(wait_until(WlanIsRadioOn));
    }

    static constexpr machine::mac_address module_address{2, 0, 0, 0, 2, 1};
    observed_w5j2 module{board.air(), module_address};
};
