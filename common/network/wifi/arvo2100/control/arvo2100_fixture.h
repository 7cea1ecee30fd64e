// arvo2100_fixture.h: the whole printer with an ARVO2100, and no cable.
#pragma once

#include "common/network/interface/net_iface.h"
#include "common/network/wifi/arvo2100/system/driver.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/wifi_intf.h"
#include "machine/radio/arvo2100/arvo2100.h"
#include "testing/command.h"
#include "testing/wifi_test.h"

struct observed_arvo2100 : machine::arvo2100 {
    using arvo2100::arvo2100;

    // What the firmware sends when it has run into an error.
    void report_exception() { give(1, {8, 0, 0, 8, 1, 0, 0, 0}); }
    void suspend(bool suspended) override { suspensions += suspended; }

    unsigned suspensions = 0;
};

class arvo2100_test : public wifi_test {
protected:
    void SetUp() override
    {
        board.ethernet().unplug();
        board.usb_host().plug(module);
        wifi_test::SetUp();
        ASSERT_TRUE(wait_until(WlanIsRadioOn));
    }

    bool has_address()
    {
        return wait_until([] { return net_iface_sta_ipv4_status() == 0; }, 40s);
    }

    observed_arvo2100 module{board.air(), {2, 0, 0, 0, 2, 1}};
};
