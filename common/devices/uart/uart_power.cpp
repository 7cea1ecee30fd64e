// uart_power.cpp: the power driver of the UARTs.
#include "common/base/debug/assert.h"
#include "common/devices/uart/uart.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr char driver_name[] = "uart";
int driver = 0;

int follow_power(std::uint8_t level, std::uint8_t)
{
    DBG_ASSERT_TEXT("0", level != pwr_mgr_off_e);
    if (level == pwr_mgr_on_e)
        uart_power_up_done();
    else if (level == pwr_mgr_lowest_power_e)
        uart_power_down_prepare();
    pwr_mgr_followed(driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void uart_pwr_init()
{
    driver = pwr_mgr_register_driver(driver_name, follow_power, pwr_group_uart);
    pwr_mgr_set_driver_mode(driver_name, pwr_mgr_lowest_power_e);
}
