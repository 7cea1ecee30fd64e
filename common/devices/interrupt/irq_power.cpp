// irq_power.cpp: the power driver of the interrupt controllers.
#include "common/devices/interrupt/irq.h"
#include "common/system/power/pwr_mgr.h"

namespace {

int driver = 0;

// The controllers go down only when the board's rules (power_config.h) choose "off", which they do
// when the core stops too.
int follow_power(std::uint8_t level, std::uint8_t)
{
    if (level == pwr_mgr_off_e)
        interrupt_hw_down();
    if (level == pwr_mgr_on_e)
        interrupt_hw_up();
    pwr_mgr_followed(driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void interrupt_pwr_init()
{
    driver = pwr_mgr_register_driver("intr", follow_power, pwr_group_interrupt);
    pwr_mgr_set_driver_mode("intr", pwr_mgr_lowest_power_e);  // until the rules choose another
}
