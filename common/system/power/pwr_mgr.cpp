#include "common/system/power/pwr_mgr.h"

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/system/power/pwr_cmd.h"
#include "common/system/power/pwr_drivers.h"
#include "common/system/power/pwr_log.h"
#include "common/system/power/pwr_schema.h"
#include "common/system/power/requests.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t longest_driver_ticks = 500;

struct {
    tx_thread thread;
    unsigned depth = 0;  // so many groups are down
    bool quiet = false;
    unsigned threshold = 0;  // before it was quiet
} manager;

void become_quiet()
{
    if (manager.quiet)
        return;
    tx_thread_preemption_change(manager.thread, 0, &manager.threshold);
    cpu_set_irq_masked(true);
    manager.quiet = true;
}

void end_quiet()
{
    if (!manager.quiet)
        return;
    manager.quiet = false;
    cpu_set_irq_masked(false);
    tx_thread_preemption_change(manager.thread, manager.threshold, &manager.threshold);
}

enum class direction : bool { down, up };

// Waits for the group's asynchronous drivers. Returns false when they don't follow in time, and at
// once when the manager is quiet: then no thread runs that could still report. On the way down, a
// request to wake up ends the wait, and counts as success.
bool wait_until_followed(unsigned group, direction way)
{
    std::uint32_t start = tx_time_get();
    while (!pwr_drivers_followed(group)) {
        std::uint32_t waited = tx_time_get() - start;
        if (manager.quiet || waited >= longest_driver_ticks)
            return false;
        if (way == direction::down && pwr_wanted_depth() < group)
            return true;
        pwr_wait_for_message(longest_driver_ticks - waited);
    }
    return true;
}

void lower(unsigned group)
{
    if (manager.depth == 0 && !pwr_leave_ready())
        return;
    pwr_set_state(group <= pwr_page_groups ? pwr_mgr_to_io_e : pwr_mgr_to_low_e);
    if (group >= pwr_first_quiet_group)
        become_quiet();
    bool followed = pwr_drivers_lower(group) && wait_until_followed(group, direction::down);
    manager.depth = group;
    if (followed)
        return;
    // A driver that has asked for more time gets it. Otherwise the idle time begins anew.
    LOG_LINE(power_log_id, LOG_NOTICE, "PWR: group %d refuses to go down\n", group);
    irq_guard masked;
    if (group <= pwr_page_groups || pwr_io_ticks_left() == 0)
        pwr_stop_saving();
}

void bring_up(unsigned group, pwr_mgr_command_t command)
{
    if (group >= pwr_first_quiet_group)
        become_quiet();
    pwr_drivers_raise(group, command);
    if (!wait_until_followed(group, direction::up))
        LOG_LINE(power_log_id, LOG_ERR, "PWR: group %d doesn't come up\n", group);
    if (group == pwr_first_quiet_group)
        end_quiet();
}

void raise(unsigned group, bool all)
{
    if (!all)
        pwr_set_state(pwr_mgr_to_io_e);
    else
        pwr_set_state(group > pwr_page_groups ? pwr_mgr_to_io_go_e : pwr_mgr_to_ready_e);
    // Groups that were raised temporarily are raised fully before the rest.
    if (all && group == pwr_page_groups) {
        for (unsigned io_group = pwr_groups; io_group > pwr_page_groups; --io_group)
            bring_up(io_group, pwr_mgr_power_up_e);
    }
    bring_up(group, all ? pwr_mgr_power_up_e : pwr_mgr_io_power_up_e);
    manager.depth = group - 1;
}

void arrive()
{
    end_quiet();
    pwr_mgr_state_t state = manager.depth == 0                 ? pwr_mgr_ready_e
                            : manager.depth == pwr_page_groups ? pwr_mgr_io_ready_e
                                                               : pwr_mgr_low_e;
    if (state == pwr_mgr_get_state())
        return;
    pwr_set_state(state);
    LOG_LINE(power_log_id, LOG_INFO, "PWR: %s,T:%d\n", pwr_state_name(state), tx_time_get());
    if (state == pwr_mgr_ready_e)
        pwr_arrive_ready();
}

// The target is checked before each group, so a request reverses the sequence at any point.
void go_where_wanted()
{
    mutex_guard modes_stay{pwr_event_mutex()};
    unsigned wanted = pwr_wanted_depth();
    while (wanted != manager.depth) {
        if (wanted > manager.depth)
            lower(manager.depth + 1);
        else
            raise(manager.depth, wanted == 0);
        wanted = pwr_wanted_depth();
    }
    arrive();
}

void run(std::uintptr_t)
{
    SysWaitForStage4();
    pwr_schema_apply();
    for (;;) {
        go_where_wanted();
        bool io_only = pwr_mgr_get_state() == pwr_mgr_io_ready_e;
        pwr_wait_for_message(io_only ? pwr_io_ticks_left() : TX_WAIT_FOREVER);
    }
}

}  // namespace

void pwr_mgr_start()
{
    pwr_schema_init();
    threads_start(manager.thread, "pwr mgr", run, {.stack_size = 4096, .time_slice = 0});
    pwr_cmd_init();
}
