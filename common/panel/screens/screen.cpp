/*
 * Holds what the panel's screens have in common. A screen function makes a panel_screen and loops
 * on next(), which sleeps, collects events, status and key, and ends the loop when power saving, a
 * job, an error key or another home calls for it. leave() notes the state that the function then
 * returns, and jobsts_new() derives that state from a status. on_show points to the innermost
 * screen, and panel_heeds() and the two functions after it answer from its last pass. What they
 * say about keys must be kept in step with the handlers above them.
 */
#include "common/panel/screens/screen.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "common/copy/application/copyapp.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/link/panel_link.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/cloud_prompt.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/system_interface/ui_sys_print.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t inform_step_ticks = 10;
// Thirty steps of ten ticks: a notice that nobody ends stays for about 300 ticks.
constexpr unsigned inform_steps = 30;

// Screens nest: the constructor keeps the previous pointer in outer_ and the destructor puts it
// back. It is null while there is no screen.
panel_screen *on_show = nullptr;
bool informs = false;  // the next key ends a notice

uiapp_state_t copying_state()
{
    switch (copyapp_get_copy_kind()) {
    case copy_kind_id_card:
        return UI_STATE_COPYING_ID;
    case copy_kind_bill:
        return UI_STATE_COPYING_BILL;
    default:
        return UI_STATE_COPYING;
    }
}

bool is_warming_up(const ui_status_rec &status)
{
    return status.M == word_print &&
           (status.sts == word_initializing || status.sts == word_warm_up);
}

// Whether START goes on after this error.
bool is_recoverable(const ui_status_rec &status)
{
    constexpr panel_word recoverable[] = {word_paper_out, word_paper_out_all, word_paper_jam_input};
    return std::ranges::find(recoverable, status.sts) != std::end(recoverable);
}

// The scanner's message has been read, or nobody is there to read it.
void end_message()
{
    // True means that no message waits for the user's OK, so it is harmless to call this without
    // one.
    if (informsgconfirm_get())
        return;
    info_confirm_lock();
    informsgconfirm_set(true);
    info_confirm_unlock();
    LOG_LINE(panel_log_id, LOG_NOTICE, "key_err_measure:OK,infor confirm:1\n");
    status_post("scan", "idle");
    ui_status_event_set(ui_status_reevaluate);
}

}  // namespace

// --- where a status leads

uiapp_state_t jobsts_new(uiapp_state_t state, const ui_status_rec &status)
{
    // Tested before the message type, so a warm-up leads to its own state whatever type it is
    // reported with.
    if (is_warming_up(status))
        return UI_STATE_WARMUP;
    // Only a job, a prompt or an error can lead to another screen; MSG_READY, for one, gives
    // UI_STATE_STAY.
    if (status.msgT != MSG_JOB && status.msgT != MSG_CONFIRM_PROMPT && !panel_is_error(status.msgT))
        return UI_STATE_STAY;
    JOB_TYPES job = ui_app_status_jobtype_get();
    // The job's type chooses the screen, not the status, so an error during a print job leads to
    // the printing screen too. The home of `state` decides which variant it is, so that the way
    // back is known.
    if (panel_is_print_job(job))
        return status.sts == word_canceling_print ? UI_STATE_PRINT_CANCELING
                                                  : panel_home_of(state).printing;
    if (panel_is_copy_job(job)) {
        // A copy both scans and prints, so either side may report the cancellation.
        bool is_cancelling = status.sts == word_canceling_print ||
                             status.sts == word_canceling_scan || status.sts == word_canceling_copy;
        return is_cancelling ? UI_STATE_COPY_CANCELING : copying_state();
    }
    if (panel_is_scan_job(job))
        return status.sts == word_canceling_scan ? UI_STATE_SCAN_CANCELING
                                                 : panel_home_of(state).scanning;
    // An error without a job doesn't change the state; the screen that is on show deals with it.
    return UI_STATE_STAY;
}

bool panel_is_job_screen(uiapp_state_t state)
{
    // Relies on the order of the enum: a new job state must lie inside one of these ranges, or
    // screens won't leave for it.
    return (state >= UI_STATE_COPYING && state <= UI_STATE_COPYING_BILL) ||
           (state >= UI_STATE_SCANNING && state <= UI_STATE_SCANNING_FROM_MENU) ||
           (state >= UI_STATE_PRINTING && state <= UI_STATE_PRINTING_FROM_SCAN_MERGE);
}

// --- keys

void key_err_measure(panel_key key, const ui_status_rec &status)
{
    switch (key) {
    case KEY_WIFI:
    case KEY_WIFI_HOLD:
        press_WiFi(key);
        break;
    case KEY_OK:
        // OK has two meanings that don't exclude each other: it goes on with the second side of a
        // manual duplex job, and it confirms a message if there is one.
        if (status.sts == word_manual_duplex)
            panel_user_input();
        end_message();
        break;
    case KEY_START:
        if (is_recoverable(status))
            panel_user_err_recovery();
        break;
    case KEY_STOP:
        // Only print jobs are cancelled here. The scanning screen handles STOP itself and doesn't
        // pass it on.
        if (panel_is_print_job(ui_app_status_jobtype_get())) {
            LOG_LINE(panel_log_id, LOG_NOTICE, "%s:OK\n", __func__);
            panel_cancel_job();
        }
        break;
    default:
        break;
    }
}

void pwrsave_key_process(const ui_status_rec &status)
{
    // While the scanner initialises, its motor turns, and the power manager waits for it.
    constexpr panel_word resting[] = {word_idle,  word_ready,         word_toner_low,
                                      word_sleep, word_paper_present, word_initializing};
    // Any other status, such as a job or an error, makes the key do nothing.
    if (status.msgT == MSG_READY && std::ranges::find(resting, status.sts) != std::end(resting))
        pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
}

// --- notices

void panel_show(panel_text top, panel_text bottom)
{
    lcd_show_lines(panel_text_get(top), panel_text_get(bottom));
}

void panel_show(panel_text top)
{
    lcd_show_lines(panel_text_get(top), "");
}

static void wait_for_reader()
{
    panel_key_get();  // a key that was pressed before the notice came doesn't end it
    // Remembered to end the notice early: a status that changes meanwhile matters more than the
    // text.
    panel_word state = combined_sts_get();
    // While this is set, panel_heeds() returns false for all keys, though a key does end the
    // notice.
    informs = true;
    for (unsigned i = 0; i < inform_steps; ++i) {
        if (panel_key_get() != KEY_NONE || combined_sts_get() != state)
            break;
        tx_thread_sleep(inform_step_ticks);
    }
    informs = false;
    // The notice has overwritten the display, so both the status and the screen are asked to show
    // themselves again.
    ui_status_show_again();
    pnl_sts_event_set(UI_EVT_REFRESH);
}

void panel_inform(panel_text top, panel_text bottom)
{
    panel_show(top, bottom);
    wait_for_reader();
}

void panel_inform(panel_text top)
{
    panel_show(top);
    wait_for_reader();
}

// --- the screen

panel_screen::panel_screen(uiapp_state_t state, panel_screen_kind kind)
    : outer_{std::exchange(on_show, this)}, home_{panel_home_of(state)}, state_{state}, kind_{kind}
{
    // Only menus time out; handle_common_key() returns from them to their home on
    // UI_EVT_MENU_TIMEOUT.
    if (kind == screen_is_menu)
        pnl_timeout_event_set(MENU_TIMEOUT_CNT_START_EVT);
    // An error is passed over for the sake of scanning or the menu. Entering a job screen, or a
    // home other than that for scans, ends this, while menus and the scan home keep it.
    bool needs_printer = kind == screen_of_job || (kind == screen_is_home && home_.key != KEY_SCAN);
    if (needs_printer && ignore_err_get()) {
        ignore_err_clear();
        ui_status_event_set(ui_status_reevaluate);  // shows the error again
    }
    pnl_sts_event_set(UI_EVT_REFRESH);
}

panel_screen::~panel_screen()
{
    // Right only if screens end in the reverse order of their making, as local objects do.
    on_show = outer_;
    pnl_sts_event_set(UI_EVT_REFRESH);
}

void panel_screen::leave(uiapp_state_t next)
{
    // Returns to the caller, whose pass goes on to its end; next() then returns false. A second
    // call in the same pass replaces the target.
    result_ = next;
    is_over_ = true;
}

bool panel_screen::next()
{
    if (is_over_)
        return false;
    // The first pass doesn't sleep, so a new screen draws at once.
    if (has_passed_)
        tx_thread_sleep(panel_pass_ticks);
    has_passed_ = true;

    events = pnl_sts_event_wait();
    status = sts_msg();
    // Reserved keys belong to somebody else, so panel_key_get() isn't called for them here.
    key = panel_keys_reserved_get() ? KEY_NONE : panel_key_repeat(panel_key_get());
    if (key != KEY_NONE)
        LOG_LINE(panel_log_id, LOG_NOTICE,
                 "ui state %d:key:0x%x,msgT:%d,M:%d,sts:%d,errflg:%d,T:%d\n", state_, key,
                 status.msgT, status.M, status.sts, shows_error_, tx_time_get());
    bool has_job = panel_has_job();
    // A message that waits for the user's OK doesn't keep the screen, though it may be an error.
    bool keeps_error = shows_error_ && informsgconfirm_get();
    if (events & UI_EVT_PWRSAVE && !has_job && !keeps_error) {
        // A message nobody has confirmed is ended before sleep, or it would still be pending
        // afterwards.
        end_message();
        leave(home_.power_save);
        return false;
    }
    // Comes before the keys, since the error that it finds decides which handler gets them.
    follow_status();
    // A job screen handles its keys and its end in its own loop, so it gets the key untouched.
    if (is_over_ || kind_ == screen_of_job)
        return !is_over_;
    if (shows_error_)
        handle_error_key();
    else if (kind_ != screen_is_question)
        handle_common_key();
    return !is_over_;
}

void panel_screen::follow_status()
{
    shows_error_ = panel_shows_error(status);
    // Set in each pass, as other code asks warmflg_get() whether keys and scans are allowed.
    uiapp_state_t next = jobsts_new(state_, status);
    // An error also ends the warm-up, or the scanner would wait for an engine that has stopped.
    warmflg_set(next == UI_STATE_WARMUP ? warmup_runs : warmup_done);
    // A job screen isn't left here, or it would leave for itself; it calls jobsts_new() on its
    // own.
    if (kind_ != screen_of_job && panel_is_job_screen(next))
        leave(next);
}

bool panel_screen::draws() const
{
    // An error may have come since the pass began, while a notice or a menu was shown.
    bool is_taken = panel_shows_error(sts_msg()) || fw_update_running_get() ||
                    panel_keys_reserved_get() || notify_delay_active();
    if (is_over_ || shows_error_ || is_taken)
        return false;
    // Draws after a key, or when the status has nothing to show. During other messages the display
    // is left to them, unless the user has passed over an error.
    return key != KEY_NONE || status.msgT == MSG_READY || status.msgT == UNUSED || ignore_err_get();
}

// An error can be passed over to scan, when the scanner has none. A cartridge at its end also
// allows the menu.
void panel_screen::handle_error_key()
{
    if (key == KEY_SCAN && !panel_is_error(scan_status_get().msgT)) {
        // Set before leaving, so that the next screen doesn't show the same error again.
        ignore_err_set();
        leave(UI_STATE_SCAN_IDLE);
    } else if (key == KEY_MENU && status.sts == word_toner_life_end) {
        ignore_err_set();
        leave(home_.menu);
    } else {
        key_err_measure(key, status);
    }
    // The key is used up, so the screen's own code doesn't act on it as well.
    key = KEY_NONE;
}

void panel_screen::handle_common_key()
{
    if (kind_ == screen_is_menu && events & UI_EVT_MENU_TIMEOUT) {
        const panel_home &home = *panel_home_by_key(home_.key);  // not that of merged scans
        LOG_LINE(panel_log_id, LOG_NOTICE, "menu_timeout:rst to:%d\n", home.state);
        leave(home.state);
        return;
    }
    // Here the key stays set, unlike after an error, and the screen's own code sees it too.
    if (key == KEY_WIFI || key == KEY_WIFI_HOLD) {
        press_WiFi(key);
    } else if (key == KEY_PWRSAVE_WAKEUP) {
        pwrsave_key_process(status);
    } else if (const panel_home *other = panel_home_by_key(key)) {
        // The key of a home does nothing on that home, but leads back to it from its menus. Both
        // scan homes share KEY_SCAN, so it doesn't switch between them.
        bool is_here = kind_ == screen_is_home && other->key == home_.key;
        // While the engine warms up only scanning is open, as it doesn't need the engine.
        bool may_leave = warmflg_get() != warmup_runs || key == KEY_SCAN;
        if (!is_here && may_leave)
            leave(other->state);
    }
}

// --- whether a key would have an effect

// While an error is on the display.
static bool heeds_in_error(panel_key key, const ui_status_rec &status)
{
    // Mirrors handle_error_key() and key_err_measure(). SCAN and MENU count only without a job,
    // and STOP only with one.
    bool has_job = panel_has_job();
    switch (key) {
    case KEY_OK:
        return status.sts == word_manual_duplex || !informsgconfirm_get();
    case KEY_START:
        return is_recoverable(status);
    case KEY_STOP:
        return has_job;
    case KEY_SCAN:
        return !has_job && status.M != word_scan;
    case KEY_MENU:
        return !has_job && status.sts == word_toner_life_end;
    default:
        return false;
    }
}

static bool heeds_in_job(panel_key key, const ui_status_rec &status)
{
    if (!informsgconfirm_get() && key == KEY_OK)
        return true;  // a message of the scanner outlives its job
    // A prompt waits for an answer, so OK and START count in addition to STOP.
    bool asks = status.msgT == MSG_CONFIRM_PROMPT;
    return key == KEY_STOP || (asks && (key == KEY_OK || key == KEY_START));
}

bool panel_heeds(panel_key key)
{
    // The order goes from what covers the whole panel to the single screen: a notice or an update
    // blocks all keys, then sleep leaves only the wake-up key.
    if (informs || notify_delay_active() || fw_update_running_get() || panel_link_is_stopped())
        return false;
    if (ui_mode_is_pwrsave())
        return key == KEY_PWRSAVE_WAKEUP;
    if (panel_keys_reserved_get() || cloud_prompt_active())
        return key == KEY_START || key == KEY_STOP || key == KEY_OK;
    // The tests below read the screen through this pointer, so they must stay after this one.
    if (!on_show)
        return false;
    if (key == KEY_WIFI || key == KEY_WIFI_HOLD)
        return true;
    if (on_show->shows_error_)
        return heeds_in_error(key, on_show->status);
    if (on_show->kind_ == screen_of_job)
        return heeds_in_job(key, on_show->status);
    if (on_show->kind_ == screen_is_notice)
        return key == KEY_OK || key == KEY_STOP || key == KEY_RETURN;
    constexpr panel_key choosing[] = {KEY_UP,        KEY_DOWN, KEY_UP_HOLD,
                                      KEY_DOWN_HOLD, KEY_OK,   KEY_RETURN};
    if (on_show->kind_ == screen_is_question)
        return std::ranges::find(choosing, key) != std::end(choosing);
    // Homes and menus are left, and there all keys count, except that during the warm-up only SCAN
    // does.
    return warmflg_get() != warmup_runs || key == KEY_SCAN;
}

bool panel_keeps_notice()
{
    // An error or an unread message covers the notice, so it isn't kept then.
    return on_show && on_show->kind_ == screen_is_notice && !on_show->shows_error_ &&
           informsgconfirm_get();
}

bool panel_shows_work()
{
    if (!on_show)
        return false;
    ui_sys_status_type_t type = on_show->status.msgT;
    // Waiting for the user outweighs a running job: with a job and MSG_CONFIRM_PROMPT the result
    // is false. On a job screen MSG_JOB gives true even if panel_has_job() is already false.
    bool waits = panel_is_error(type) || type == MSG_CONFIRM_PROMPT;
    // A job's screen and status outlast the job for a moment.
    bool has_screen = on_show->kind_ == screen_of_job && type == MSG_JOB;
    return !waits && (has_screen || panel_has_job());
}
