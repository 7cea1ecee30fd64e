// wlan_power.cpp: the power driver "wifi". The port of the Wi-Fi module is suspended while the
// printer sleeps, and the module wakes both when it has something for them.
#include "common/devices/config/usb_config.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr char driver_name[] = "wifi";
constexpr std::uint32_t awake_ms = 500;

struct {
    int driver = 0;
    bool is_suspended = false;
} power;

void wake_printer()
{
    pwr_mgr_set_sleep_cause(PWR_CAUSE_NETWORK);
    pwr_mgr_request_state(pwr_mgr_io_wake(awake_ms));
}

int change_level(std::uint8_t level, std::uint8_t)
{
    bool suspend = level >= pwr_mgr_lowest_power_e;
    if (suspend && !power.is_suspended && wlan_usb_suspend(wake_printer) != 0)
        return pwr_mgr_refused;
    if (!suspend && power.is_suspended)
        wlan_usb_resume();
    power.is_suspended = suspend;
    pwr_mgr_followed(power.driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void usb_host_wifi_pwr_init()
{
    power.driver = pwr_mgr_register_driver(driver_name, change_level, pwr_group_network);
    pwr_mgr_set_driver_mode(driver_name, pwr_mgr_lowest_power_e);
}
