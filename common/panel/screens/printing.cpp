// printing.cpp: the screen while a job prints.
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/screen.h"
#include "common/panel/screens/screens.h"
#include "common/panel/status/message_task.h"
#include "common/panel/system_interface/ui_sys_jobs.h"
#include "common/panel/system_interface/ui_sys_print.h"
#include "common/system/pipes/host_patience.h"
#include "common/system/power/pwr_mgr.h"

// Stays until the job type is no longer that of a print job. Then it leaves for another job's
// screen if jobsts_new() names one, and otherwise for the home that `state` belongs to.
uiapp_state_t UI_printing(uiapp_state_t state)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "UI_printing:md from:%d\n", state);
    ui_mode_set(ui_mode_printing);
    wifimgr_event_post(led_working);
    std::uint32_t cancelled_job = 0;
    panel_screen screen{state, screen_of_job};
    while (screen.next()) {
        std::uint32_t job = ui_sys_current_job_id();
        // A second STOP for the same job ends here, or key_err_measure() would cancel it again. Id
        // 0 means no job, so it never counts as already cancelled.
        if (screen.key == KEY_STOP && job != 0 && job == cancelled_job) {
            LOG_LINE(panel_log_id, LOG_NOTICE, "UI_printing:cancelled one time\n");
        } else {
            if (screen.key == KEY_STOP)
                cancelled_job = job;
            if (screen.key == KEY_START)
                host_places::printer.want();  // for a copy: a host that has fallen silent gives way
            key_err_measure(screen.key, screen.status);
        }

        bool prints = panel_is_print_job(ui_app_status_jobtype_get());
        uiapp_state_t next = jobsts_new(state, screen.status);
        if (!prints) {
            screen.leave(panel_is_job_screen(next) ? next : screen.home().state);
            pwr_mgr_start_idle_timer();
        } else if (screen.status.msgT == MSG_JOB && !notify_delay_active()) {
            // The status may still say "printing" just after STOP, so the id that was remembered
            // also brings up the cancelling text.
            bool is_cancelling =
                next == UI_STATE_PRINT_CANCELING || (job != 0 && job == cancelled_job);
            panel_show(is_cancelling ? panel_text::cancelling : panel_text::printing);
        }
    }
    return screen.result();
}
