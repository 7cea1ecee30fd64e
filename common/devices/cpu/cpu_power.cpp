// cpu_power.cpp: the power driver of the core.
#include "common/devices/cpu/cpu_support.h"
#include "common/system/power/pwr_mgr.h"

namespace {

int driver = 0;

// The core has nothing to switch off.
int follow_power(std::uint8_t level, std::uint8_t)
{
    pwr_mgr_followed(driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void cpu_pwr_init()
{
    driver = pwr_mgr_register_driver("CPU", follow_power, pwr_group_cpu);
    pwr_mgr_set_driver_mode("CPU", pwr_mgr_lowest_power_e);
}
