// pwr_off.cpp: switches the machine off.
#include "common/base/debug/dbg.h"
#include "common/base/startup/shutdown.h"
#include "common/system/power/pwr_mgr.h"

namespace {

void (*off_callback)() = nullptr;

}

void pwr_mgr_set_off_callback(void (*switch_off)())
{
    off_callback = switch_off;
}

int pwr_mgr_go_off_power(std::uint32_t)
{
    dbg_printf("PWR: pwr_mgr_go_off_power\n");
    if (!off_callback)
        return 0;
    // The final writes of the settings need their devices powered.
    static const unsigned uid = pwr_mgr_get_uid("off");
    pwr_mgr_go_active_wait(uid);
    SysShutdown();
    off_callback();
    return 0;
}
