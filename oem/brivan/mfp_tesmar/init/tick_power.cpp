#include "oem/brivan/mfp_tesmar/init/tick_power.h"

#include "common/base/debug/assert.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/devices/interrupt/irq.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"

namespace {

struct {
    int driver = 0;  // the power manager's id for it
    bool is_stopped = false;
} tick;

int tick_pwr_callback(std::uint8_t level, std::uint8_t)
{
    DBG_ASSERT_TEXT("0", level <= pwr_mgr_off_e);
    if (level == pwr_mgr_on_e) {
        if (tick.is_stopped)
            irq_enable(tick_interrupt);
        tick.is_stopped = false;
        pwr_mgr_powered_up(tick.driver);
        return pwr_mgr_accepted;
    }
    // The tick goes on at all levels but the last.
    tick.is_stopped = level == pwr_mgr_off_e;
    if (tick.is_stopped) {
        irq_disable(tick_interrupt);
        asic_pwr_low_power_cmd(ASIC_LOW_POWER_TICK_STOPS, tx_time_get());
    }
    pwr_mgr_powered_down(tick.driver);
    return pwr_mgr_accepted;
}

}  // namespace

void tick_pwr_init()
{
    tick.driver = pwr_mgr_register_driver("tick", tick_pwr_callback, pwr_group_tick);
    pwr_mgr_set_driver_mode("tick", pwr_mgr_off_e);
}
