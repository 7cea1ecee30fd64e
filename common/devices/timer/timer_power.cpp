// timer_power.cpp: the power driver of the timers.
#include "common/base/debug/assert.h"
#include "common/devices/timer/timer_registers.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr char driver_name[] = "timr";
int driver = 0;

// The timers keep running while the printer saves power.
int follow_power(std::uint8_t level, std::uint8_t)
{
    DBG_ASSERT_TEXT("0", level != pwr_mgr_off_e);
    pwr_mgr_followed(driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void timer_pwr_init()
{
    driver = pwr_mgr_register_driver(driver_name, follow_power, pwr_group_timer);
    pwr_mgr_set_driver_mode(driver_name, pwr_mgr_lowest_power_e);
}
