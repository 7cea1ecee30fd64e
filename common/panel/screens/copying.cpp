// copying.cpp: the screen while copies are made.
#include <cstdio>

#include "common/copy/application/copyapp.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/copy_choices.h"
#include "common/panel/screens/next_page.h"
#include "common/panel/screens/screen.h"
#include "common/panel/screens/screens.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_calls.h"
#include "common/panel/system_interface/ui_sys_copy.h"
#include "common/panel/system_interface/ui_sys_jobs.h"
#include "common/panel/system_interface/ui_sys_print.h"
#include "common/scan/mechanism/adf_sensors.h"

namespace {

bool has_lost_copies = false;

void cp_copying_draw()
{
    ui_sys_copy_progress progress = ui_sys_copy_get_progress();
    char line[40];
    std::snprintf(line, sizeof line, "%-7s%3u/%-3u", panel_text_get(panel_text::copies),
                  unsigned{progress.sheet}, unsigned{progress.sheets});
    lcd_show_lines(panel_text_get(panel_text::copying), line);
}

class copying_screen {
public:
    explicit copying_screen(uiapp_state_t state)
        : is_card_{state == UI_STATE_COPYING_ID}, screen_{state, screen_of_job}
    {
    }
    ~copying_screen()
    {
        if (is_cancelled() && !is_stopped())
            has_lost_copies = true;
        ui_sys_print_err_ignore_set(false);
    }

    uiapp_state_t run()
    {
        while (screen_.next()) {
            if (std::uint32_t job = ui_sys_current_copy_id(); job != 0)
                job_ = job;
            question_.follow(screen_.status.sts == word_copy_user_input && !is_cancelled(), screen_,
                             panel_is_error(print_status_get().msgT));
            handle_key();
            if (follow_job())
                draw();
        }
        return screen_.result();
    }

private:
    // Returns whether the screen stays.
    bool follow_job()
    {
        uiapp_state_t next = jobsts_new(screen_.home().copying, screen_.status);
        if (panel_is_copy_job(ui_app_status_jobtype_get()))
            return true;
        screen_.leave(panel_is_job_screen(next) ? next : screen_.home().state);
        return false;
    }

    bool is_stopped() const { return job_ != 0 && job_ == stopped_job_; }
    bool is_cancelled() const { return is_stopped() || ui_sys_copy_is_cancelled(); }

    void answer(const char *text)
    {
        LOG_LINE(panel_log_id, LOG_NOTICE, "CP_copying: %s\n", text);
        ui_sys_copy_response(text);
    }

    void handle_key()
    {
        switch (screen_.key) {
        case KEY_WIFI:
        case KEY_WIFI_HOLD:
            press_WiFi(screen_.key);
            break;
        case KEY_OK:
            if (question_.waits())
                answer("done");
            else
                key_err_measure(screen_.key, screen_.status);
            break;
        case KEY_START:
            if (!question_.waits())
                key_err_measure(screen_.key, screen_.status);
            else if (copy_choices.conf.manual_duplex && !is_card_ && !adf_get_paper_present())
                question_.ask_for_back_sides();
            else
                answer("ok");
            break;
        case KEY_STOP:
            if (!is_cancelled())
                answer("cancel");
            else
                LOG_LINE(panel_log_id, LOG_NOTICE, "CP_copying:cancelled,not cancel again\n");
            stopped_job_ = job_;
            break;
        default:
            break;
        }
    }

    void draw()
    {
        bool printer_asks = screen_.status.sts == word_manual_duplex;
        if (printer_asks || panel_is_error(sts_msg().msgT) || notify_delay_active())
            return;
        if (is_cancelled())
            panel_show(panel_text::cancelling);
        else if (question_.waits())
            panel_copy_show_prompt();
        else
            cp_copying_draw();
    }

    bool is_card_;
    panel_screen screen_;
    next_page_question question_{ui_mode_copying};
    // The last copy at work. When it ends, the screen may go on with one that has waited.
    std::uint32_t job_ = 0;
    std::uint32_t stopped_job_ = 0;  // by the key
};

}  // namespace

uiapp_state_t CP_copying(uiapp_state_t state)
{
    return copying_screen{state}.run();
}

bool CP_has_lost_copies()
{
    return has_lost_copies;
}

uiapp_state_t CP_tell_of_loss(uiapp_state_t state)
{
    ui_mode_set(ui_mode{state});
    wifimgr_event_post(led_redraw);
    panel_screen screen{state, screen_is_notice};
    bool is_shown = false;  // an error may be on the display first
    auto is_read = [&] { return is_shown && screen.key != KEY_NONE; };
    while (screen.next() && !is_read()) {
        if (screen.draws()) {
            // Others may have printed since then, and would take the lower line alone for their
            // job.
            panel_show(panel_text::copies, panel_text::job_cancelled);
            is_shown = true;
        }
    }
    has_lost_copies = !is_read();
    return screen.result();
}

bool panel_copy_needs_sides()
{
    return copyapp_get_copy_kind() == copy_kind_id_card ||
           copyapp_get_layout_resize() != copy_layout_none;
}

void panel_copy_show_prompt()
{
    bool turns = copyapp_get_copy_kind() == copy_kind_id_card || copy_choices.conf.manual_duplex;
    panel_show(turns ? panel_text::back_side_start : panel_text::scan_next_start,
               panel_text::end_scan_ok);
}
