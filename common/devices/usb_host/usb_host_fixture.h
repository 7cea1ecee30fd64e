// usb_host_fixture.h: the printer's USB host port, started, with its module still off.
#pragma once

#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/devices/config/wifi_config.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/usb_host/usb_host_app.h"
#include "common/system/power/pwr_mgr.h"
#include "machine/usb/host_port_fixture.h"
#include "testing/board_fixture.h"

class usb_host_test : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        pwr_mgr_init_objects();
        gpio_init();
        wifi_module_power_open();
        usb_host_app_init();
    }

    static void switch_module_on() { wifi_module_power_on(); }
};
