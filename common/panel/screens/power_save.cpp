// power_save.cpp: the screen while the printer saves power. It draws nothing, and wakes the printer
// when there is a reason to.
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/link/panel_keys.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/identify.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/screen.h"
#include "common/panel/screens/screens.h"
#include "common/panel/status/panel_events.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

void wake(pwr_mgr_cause_t cause)
{
    pwr_mgr_set_sleep_cause(cause);
    pwr_mgr_request_state(pwr_mgr_full_wake);
    pnl_sts_event_set(UI_EVT_WAKEUP);
}

// Wakes the printer when the user or the status needs a screen, and returns whether that is so.
bool wake_if_needed(const ui_status_rec &status, std::uint32_t events, panel_key key)
{
    if (key == KEY_PWRSAVE_WAKEUP) {
        wake(PWR_CAUSE_PANEL_KEY);
        return true;
    }
    switch (status.msgT) {
    case MSG_READY: {
        bool is_feeder_loaded = status.sts == word_paper_present && events & UI_EVT_ADF_PAPER;
        if (is_feeder_loaded || panel_asks_about_paper(events) || events & UI_EVT_GCP ||
            identify_is_asking())
            break;
        return false;
    }
    case MSG_JOB:
    case MSG_CONFIRM_PROMPT:
    case MSG_TRANSITORY:
    case MSG_NOTIFY:
        break;
    case MSG_ALERT:
        wake(PWR_CAUSE_ERROR);
        return true;
    default:
        return false;
    }
    wake(PWR_CAUSE_PANEL_KEY);
    return true;
}

}  // namespace

uiapp_state_t UI_pwrsave(uiapp_state_t state)
{
    const panel_home &home = panel_home_of(state);
    ui_mode_set(ui_mode_power_save);
    scan_choices.destination = scan_to_pc;  // the next user may be somebody else
    wifimgr_event_post(led_sleep);
    LOG_LINE(panel_log_id, LOG_NOTICE, "UI_pwrsave: enter,T:%d\n", tx_time_get());
    for (;;) {
        std::uint32_t events = pnl_sts_event_wait();
        panel_key key = panel_key_get();
        ui_status_rec status = sts_msg();
        // From pwr_mgr_io_ready_e on the printer sleeps, and hears only its power key.
        bool is_awake = pwr_mgr_get_state() < pwr_mgr_io_ready_e;
        if (is_awake && (key == KEY_WIFI || key == KEY_WIFI_HOLD))
            press_WiFi(key);
        if (wake_if_needed(status, events, key) || pwr_mgr_get_state() == pwr_mgr_ready_e) {
            // A new screen looks at the paper again.
            pnl_sts_event_set(events & (UI_EVT_ADF_PAPER | UI_EVT_TRAY_PAPER_PRESENT));
            break;
        }
        tx_thread_sleep(panel_pass_ticks);
    }
    pnl_sts_event_clear(UI_EVT_PWRSAVE);
    pwr_mgr_start_idle_timer();
    ui_mode_set(ui_mode{home.state});
    LOG_LINE(panel_log_id, LOG_NOTICE, "UI_pwrsave: abort power sts_to:%d,T:%d\n", home.state,
             tx_time_get());
    return home.state;
}
