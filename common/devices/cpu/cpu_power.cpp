#include "common/devices/cpu/cpu_support.h"
#include "common/pwr_mgr/pwr_mgr.h"

namespace {

int driver = 0;

// The core has no part of its own to switch off.
int follow_power(std::uint8_t level, std::uint8_t)
{
    if (level == pwr_mgr_on_e)
        pwr_mgr_powered_up(driver);
    else
        pwr_mgr_powered_down(driver);
    return 1;
}

}  // namespace

void cpu_pwr_init()
{
    driver = pwr_mgr_register_driver("CPU", follow_power, 4);
    pwr_mgr_set_driver_mode("CPU", 2);
}
