// delay_power.cpp: the power driver of the millisecond delays.
#include "common/devices/delay/delay_parts.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr std::uint8_t power_group = 6;

int driver = 0;

int delay_pwr_callback(std::uint8_t level, std::uint8_t)
{
    if (level > pwr_mgr_off_e)
        return 1;
    if (level == pwr_mgr_off_e)
        delay_dump_pending();
    pwr_mgr_followed(driver, level);
    return 1;
}

}  // namespace

void delay_pwr_init()
{
    driver = pwr_mgr_register_driver("msec", delay_pwr_callback, power_group);
    pwr_mgr_set_driver_mode("msec", pwr_mgr_off_e);
}
