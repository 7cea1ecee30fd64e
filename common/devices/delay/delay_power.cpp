// delay_power.cpp: the power driver of the millisecond delays.
#include "common/devices/delay/delay_parts.h"
#include "common/system/power/pwr_mgr.h"

namespace {

int driver = 0;

int delay_pwr_callback(std::uint8_t level, std::uint8_t)
{
    if (level > pwr_mgr_off_e)
        return pwr_mgr_accepted;
    if (level == pwr_mgr_off_e)
        delay_dump_pending();
    // Levels above pwr_mgr_off_e have returned before this. At off, the dump comes first, so the
    // timers are printed before the power manager hears that this driver has followed.
    pwr_mgr_followed(driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void delay_pwr_init()
{
    driver = pwr_mgr_register_driver("msec", delay_pwr_callback, pwr_group_delay);
    pwr_mgr_set_driver_mode("msec", pwr_mgr_off_e);
}
