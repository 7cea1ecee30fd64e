/*
 * Switches the printer off once it has been unused for the time in the settings. A thread updates
 * the clock about once a second while the core is awake, and a low-power command does so just
 * before the core sleeps. Both read the settings and ask the ports anew, so a change needs no
 * notice.
 */
#include "common/system/power/erp_mgr.h"

#include <algorithm>
#include <span>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/system/platform/platform.h"
#include "common/system/power/off_clock.h"
#include "common/system/power/requests.h"

namespace {

constexpr unsigned most_ports = 4;

struct {
    tx_thread thread;
    bool (*ports[most_ports])() = {};
    unsigned port_count = 0;
    off_clock clock;
} erp;

bool is_connected()
{
    return std::ranges::any_of(std::span{erp.ports, erp.port_count},
                               [](bool (*connected)()) { return connected(); });
}

// A busy printer never counts as unused.
bool is_unused()
{
    if (!pwr_saves_power())
        return false;
    return plat_oem_settings().auto_off_condition == AUTO_OFF_IDLE || !is_connected();
}

// Gives 0 when the feature is disabled or its delay is 0; either way the clock doesn't run.
std::uint32_t off_minutes()
{
    std::uint8_t enabled;
    plat_get_power_off_enable(&enabled);
    return enabled ? plat_oem_settings().auto_off_delay : 0;
}

void update_clock()
{
    // A clock that already runs keeps its start: if the limit drops to 15 minutes after 20 have
    // passed, the time is over at once. Any moment of use seen here makes the count begin again.
    erp.clock.update(is_unused(), off_minutes());
}

void prepare_for_sleep(std::uint32_t)
{
    // The update comes first because limit_sleep() goes by the stored state, which may be a second
    // old.
    update_clock();
    erp.clock.limit_sleep();
}

void run(std::uintptr_t)
{
    SysWaitForStage4();
    for (;;) {
        update_clock();
        if (erp.clock.is_over())
            pwr_mgr_go_off_power(0);
        tx_thread_sleep(TX_TICKS_PER_SECOND);
    }
}

int show(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    bool idle = plat_oem_settings().auto_off_condition == AUTO_OFF_IDLE;
    cmd_printf("off after %d min when %s\n", off_minutes(),
               idle ? "nothing is done" : "nothing is connected");
    update_clock();
    if (erp.clock.runs())
        cmd_printf("%d s left\n", erp.clock.ticks_left() / TX_TICKS_PER_SECOND);
    return CMD_OK;
}

}  // namespace

void erp_mgr_add_port(bool (*is_connected)())
{
    DBG_ASSERT(erp.port_count < most_ports);
    erp.ports[erp.port_count++] = is_connected;
}

void erp_mgr_init()
{
    asic_pwr_add_low_power_cmd(ASIC_LOW_POWER_TICK_STOPS, prepare_for_sleep);
    threads_start(erp.thread, "Erp mgr", run, {.stack_size = 2048, .time_slice = 0});
    int status = cmd_register("erp", "Show when the printer switches itself off to save energy", "",
                              nullptr, show, cmd_harmless);
    // Without the command the printer still switches itself off, so a failure is only logged.
    if (status != CMD_OK)
        dbg_printf("[erp]register cmd error 0x%x\n", status);
}
