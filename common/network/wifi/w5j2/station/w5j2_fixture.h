// w5j2_fixture.h: the whole printer with a W5J2, and no cable.
#pragma once

#include "common/network/interface/net_iface.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/wifi_intf.h"
#include "machine/radio/w5j2/w5j2.h"
#include "testing/command.h"
#include "testing/wifi_test.h"

class w5j2_test : public wifi_test {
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

    // Makes a request of the station, with a value at place 4.
    static int ask(std::uint32_t sub_id, dlan_op op, std::uint32_t value = 0)
    {
        dlan_request_rec request{sub_id, op};
        request.set(4, value);
        return wosl_request_ioctl(dlan_station_interface(), request);
    }

    machine::w5j2 module{board.air(), {2, 0, 0, 0, 2, 1}};
};
