// scanning.cpp: the screen while a scan runs, whoever asked for it.
#include "common/panel/panel_log.h"
#include "common/panel/screens/next_page.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/screen.h"
#include "common/panel/screens/screens.h"
#include "common/panel/status/message_task.h"
#include "common/panel/system_interface/ui_sys_jobs.h"
#include "common/panel/system_interface/ui_sys_scan.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/to_host/scan_app.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "common/system/jobs/sys_job_mgr.h"

namespace {

// One object lives as long as the screen. Each pass updates the question, handles the key, then
// looks whether the job is over, and draws only if the screen stays.
class scanning_screen {
public:
    explicit scanning_screen(uiapp_state_t state) : state_{state}, screen_{state, screen_of_job} {}

    uiapp_state_t run()
    {
        while (screen_.next()) {
            // Must come before handle_key(): at the timeout it replaces the key by KEY_OK, which
            // is then answered with "done" in the same pass. A cancelled job no longer counts as
            // waiting, which stops the timer.
            question_.follow(screen_.status.sts == word_scan_next_page && !is_cancelled(), screen_);
            handle_key();
            if (follow_job())
                draw();
        }
        // The destination holds for one scan only, so the next one goes to the computer unless the
        // user chooses again.
        scan_choices.destination = scan_to_pc;
        return screen_.result();
    }

private:
    // A message that waits for the user's OK keeps the screen.
    bool follow_job()
    {
        uiapp_state_t next = jobsts_new(state_, screen_.status);
        // The screen stays while a scan job is there, or while informsgconfirm_get() is false,
        // which means that a message is unread.
        if (panel_is_scan_job(ui_app_status_jobtype_get()) || !informsgconfirm_get())
            return true;
        screen_.leave(panel_is_job_screen(next) ? next : screen_.home().state);
        return false;
    }

    // The user has yet to put the turned sheets into the feeder.
    static bool lacks_back_sides()
    {
        return ui_app_status_jobtype_get() != ejob_ScanToFile && scanapp_get_duplex_scan() &&
               !adf_get_paper_present();
    }

    void ask_for_back_sides()
    {
        // Tells the scanner's side that the answer was premature, before the notice blocks this
        // thread.
        scanapp_user_feedback(scanapp_not_yet);
        question_.ask_for_back_sides();
    }

    void answer(const char *text)
    {
        LOG_LINE(panel_log_id, LOG_NOTICE, "%s: %s\n", __func__, text);
        if (ui_app_status_jobtype_get() == ejob_ScanToFile)
            scantofile_process_user_feedback(text);
        else
            scan_process_user_feedback(text);
    }

    // Another scan may have waited for the end of this one.
    bool is_cancelled() const
    {
        // Comparing ids lets STOP work again for the next job: if job 5 was cancelled and job 6
        // now runs, this is false. Id 0 stands for none.
        return cancelled_job_ != 0 && cancelled_job_ == ui_sys_current_job_id();
    }

    void cancel()
    {
        if (is_cancelled())
            return;
        // Remembered before the request, so that later presses of STOP are ignored and draw()
        // shows the cancelling text without waiting for the status.
        cancelled_job_ = ui_sys_current_job_id();
        // A WSD scan is asked about first, whatever its job type is. A scan to a file is cancelled
        // by an answer, and others through the job manager.
        if (ui_sys_scan_wsd_running())
            wsd_scanto_cancel_current();
        else if (ui_app_status_jobtype_get() == ejob_ScanToFile)
            answer("cancel");
        else
            sjm_cancel_current_job();
    }

    void handle_key()
    {
        if (screen_.key == KEY_STOP)
            cancel();
        else if (question_.waits() && screen_.key == KEY_OK)
            answer("done");
        else if (question_.waits() && screen_.key == KEY_START && lacks_back_sides())
            ask_for_back_sides();
        else if (question_.waits() && screen_.key == KEY_START)
            answer("ok");
        else
            key_err_measure(screen_.key, screen_.status);
    }

    void draw()
    {
        // Leaves the display alone while an error, another notice or an unread message is on it.
        if (screen_.status.msgT != MSG_JOB || notify_delay_active() || !informsgconfirm_get())
            return;
        if (is_cancelled() || screen_.status.sts == word_canceling_scan)
            panel_show(panel_text::cancelling);
        else
            panel_show(screen_.status.sts == word_sending_file ? panel_text::sending_file
                                                               : panel_text::scanning);
    }

    uiapp_state_t state_;
    panel_screen screen_;
    // Declared after screen_, so it is destroyed first and stops its timer while the screen is
    // still registered.
    next_page_question question_{ui_mode_scanning};
    std::uint32_t cancelled_job_ = 0;
};

}  // namespace

uiapp_state_t mfp_uiapp_scanning(uiapp_state_t state)
{
    return scanning_screen{state}.run();
}
