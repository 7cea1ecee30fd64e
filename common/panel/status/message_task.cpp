#include "common/panel/status/message_task.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <iterator>

#include "common/base/threads/threads.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/panel_lamps.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/ui_state.h"
#include "common/panel/status/cloud_prompt.h"
#include "common/panel/status/panel_calls.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/status/status_display.h"
#include "common/panel/status/sys_status.h"
#include "common/panel/system_interface/ui_sys_platform.h"
#include "common/panel/system_interface/ui_sys_print.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t any_event = ~0u;
constexpr std::uint32_t pass_ticks = 2;  // events that come meanwhile are served together

constexpr unsigned hold_steps = 30;
constexpr std::uint32_t hold_step_ticks = 10;

constexpr std::size_t longest_text = 150;

// The newest text of each topic, so that none is lost, however fast they come.
struct waiting_text {
    std::array<char, 16> topic = {};
    std::array<char, longest_text> text = {};
    std::uint32_t number = 0;  // 0: taken
};

struct {
    tx_event_flags events;
    tx_thread thread;
    tx_mutex texts_lock;
    std::array<waiting_text, MAX_NUM_MODULES> texts;
    std::uint32_t text_count = 0;

    tx_mutex confirm_lock;
    bool is_confirmed = true;
    // A ready status came before the OK. `status_until_ok` has replaced it, and `unread` stays on
    // show.
    bool comm_err_latched = false;
    status_screen unread;  // the message that waits for OK

    unsigned power_uid = 0;
    bool keeps_awake = false;        // for an error
    bool adf_count_started = false;  // of the 3 s for which paper in the feeder is news
    bool holds = false;              // a message on the display: see notify_delay()
    bool key_ends_hold = false;
} msg;

std::uint32_t ui_status_event_wait()
{
    std::uint32_t events = 0;
    tx_event_flags_get(msg.events, any_event, TX_OR_CLEAR, &events, TX_WAIT_FOREVER);
    return events;
}

// --- the texts of the status poster

waiting_text *find_place(std::string_view topic)
{
    for (waiting_text &each : msg.texts) {
        bool is_free = each.topic[0] == '\0';  // and so are all after it
        if (is_free || topic == each.topic.data())
            return &each;
    }
    return nullptr;
}

bool take_oldest(std::array<char, longest_text> &text)
{
    mutex_guard guard{msg.texts_lock};
    waiting_text *oldest = nullptr;
    for (waiting_text &each : msg.texts) {
        if (each.number != 0 && (!oldest || each.number < oldest->number))
            oldest = &each;
    }
    if (!oldest)
        return false;
    text = oldest->text;
    oldest->number = 0;
    return true;
}

bool has_texts()
{
    mutex_guard guard{msg.texts_lock};
    return std::ranges::any_of(msg.texts,
                               [](const waiting_text &each) { return each.number != 0; });
}

// What stays on the display for a while.
bool is_held(panel_word state)
{
    constexpr panel_word held[] = {word_file_aborted, word_user_id_password_err, word_file_oversize,
                                   word_send_file_failed, word_scanner_error_14};
    return std::ranges::find(held, state) != std::end(held);
}

// The scanner's messages that stay until the user presses OK, even when it is ready again.
bool waits_for_ok(panel_word module, panel_word state)
{
    bool is_communication_error =
        state >= word_communication_err_21 && state <= word_communication_err_27;
    return module == word_scan && (is_communication_error || state == word_memory_low ||
                                   state == word_email_size_over_server_limit);
}

// The user has to see it, although the next state may follow at once.
bool must_be_seen(panel_word module, panel_word state)
{
    return is_held(state) || waits_for_ok(module, state);
}

// A text replaces the one of the same topic that still waits. The topic is the module. But page
// counts, and states that the user has to see, have their own: the module's next state doesn't
// replace them.
std::string_view topic_of(std::string_view text)
{
    std::string_view module = ui_sys_param_find(text, "module");
    std::string_view state = ui_sys_param_find(text, "state");
    if (state == "copy_page_count")
        return "page count";
    if (must_be_seen(status_word_index(module), status_word_index(state)))
        return "must be seen";
    return module;
}

// After a text that must be seen, the next ones wait until it has been shown.
void apply_texts()
{
    std::array<char, longest_text> text;
    while (take_oldest(text)) {
        status_text_apply(text.data());
        ui_status_rec last = panel_last_status_get();
        if (must_be_seen(last.M, last.sts)) {
            if (has_texts())
                ui_status_event_set(ui_status_text_arrived);
            return;
        }
    }
}

// --- paper that was put in or taken out

void forget_adf_paper()
{
    pnl_timeout_event_set(ADF_PAPER_STAND_TIME_CNT_STOP_EVT);
    msg.adf_count_started = false;
}

tray_paper_change tell_of_tray()
{
    if (!ui_sys_get_paper_inform())
        return tray_paper_unchanged;
    tray_paper_change change = ui_tray_paper_sts_get();
    if (change == tray_paper_put_in) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "msg_task: PAPER_PRESENT\n");
        if (adf_paper_event_get() == adf_paper_put_in) {
            adf_paper_event_clear();
            forget_adf_paper();
            combsts_set(word_idle);
        }
        pnl_sts_event_set(UI_EVT_TRAY_PAPER_PRESENT);
    } else if (change == tray_paper_taken_out) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "msg_task: PAPER_REMOVED\n");
        pnl_sts_event_set(UI_EVT_TRAY_PAPER_REMOVED);
    }
    return change;
}

// Returns whether there was news of the feeder's paper.
bool tell_of_feeder(tray_paper_change tray)
{
    adf_paper_change change = adf_paper_event_get();
    if (change == adf_paper_none)
        return false;
    if (tray == tray_paper_put_in) {
        // The screens hear of the tray alone.
        adf_paper_event_clear();
        return true;
    }
    bool is_put_in = change == adf_paper_put_in;
    msg.adf_count_started = is_put_in;
    LOG_LINE(panel_log_id, LOG_NOTICE, "msg_task: adf %s\n",
             is_put_in ? "PAPER_PRESENT" : "PAPER_REMOVED");
    pnl_timeout_event_set(is_put_in ? ADF_PAPER_STAND_TIME_CNT_START_EVT
                                    : ADF_PAPER_STAND_TIME_CNT_STOP_EVT);
    pnl_sts_event_set(UI_EVT_ADF_PAPER);
    return true;
}

// --- what the display shows

// A message that waits for OK outlives a status of the type MSG_READY and the cancelling of its own
// scan; any other status ends it. While none waits, the screens hear of each status.
void keep_or_end_unread_message(const ui_status_rec &last)
{
    mutex_guard guard{msg.confirm_lock};
    if (!msg.is_confirmed) {
        if (last.sts == word_canceling_scan)
            return;  // that is what the message is about
        if (last.msgT == MSG_READY) {
            msg.comm_err_latched = true;
            combsts_set(status_until_ok);
            return;
        }
        msg.is_confirmed = true;
        bool is_scan_error = last.M == word_scan && panel_is_error(last.msgT);
        if (last.sts != word_ADF_paper_out && !is_scan_error)
            combsts_set(word_idle);
    }
    if (!fw_update_running_get())
        pnl_sts_event_set(UI_EVT_MSG_CONFIRM);
}

void show(const status_screen &screen)
{
    lcd_show_lines(screen.top.data(), screen.bottom);
}

void err_wake_release()
{
    if (!msg.keeps_awake)
        return;
    if (ui_mode_is_pwrsave()) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "err_stsdisp: still in pwrsave******\n");
        return;
    }
    pwr_mgr_go_idle(msg.power_uid);
    if (warmflg_get() != warmup_runs)
        pwr_mgr_start_idle_timer();
    msg.keeps_awake = false;
}

// A notice or an error may have covered it, and may have ended.
void show_unread_message()
{
    ui_status_rec print = print_status_get();
    show(panel_shows_error(print) ? err_stsdisp(print) : msg.unread);
}

void show_error(const ui_status_rec &status)
{
    if (!msg.is_confirmed && msg.comm_err_latched) {
        err_wake_release();
        show_unread_message();
    } else if (!msg.keeps_awake) {
        msg.keeps_awake = true;
        pwr_mgr_go_active_wait(msg.power_uid);
    }
    if (msg.is_confirmed && panel_shows_error(status))
        show(err_stsdisp(status));
}

void sts_dispatch(const ui_status_rec &status)
{
    if (panel_is_error(status.msgT)) {
        show_error(status);
        return;
    }
    err_wake_release();
    if (status.sts == word_copy_user_input)
        panel_copy_show_prompt();
    else if (status.msgT == MSG_CONFIRM_PROMPT || status.msgT == MSG_TRANSITORY)
        show(sts_prompt_get(status));
}

// Leaves a message on the display for 3 s, or until a key is pressed.
void notify_delay(const ui_status_rec &status)
{
    bool passes = status.msgT == MSG_TRANSITORY;
    if (!passes && !is_held(status.sts))
        return;
    msg.key_ends_hold = false;
    msg.holds = true;
    for (unsigned i = 0; i < hold_steps && !msg.key_ends_hold; ++i) {
        if (status.sts == word_ADF_paper_out && adf_get_paper_present())
            break;
        tx_thread_sleep(hold_step_ticks);
    }
    msg.holds = false;
    if (msg.key_ends_hold)
        LOG_LINE(panel_log_id, LOG_NOTICE, "notify_delay: KEY clear informsg delay\n");
    if (msg.key_ends_hold && passes) {
        combsts_set(word_idle);
        pnl_sts_event_set(UI_EVT_REFRESH);
    }
}

void show_status(const ui_status_rec &last, bool is_feeder_event)
{
    if (!is_feeder_event) {
        if (msg.adf_count_started)
            forget_adf_paper();
        keep_or_end_unread_message(last);
    }
    ui_status_rec combined = sts_msg();
    if (!fw_update_running_get())
        sts_dispatch(combined);
    sts_led_update(combined);
    if (!fw_update_running_get())
        notify_delay(combined);
}

void handle_status()
{
    apply_texts();
    ui_status_rec last = panel_last_status_get();
    bool is_feeder_event = tell_of_feeder(tell_of_tray());
    if (panel_shows_module(last.M))
        show_status(last, is_feeder_event);
    if (waits_for_ok(last.M, last.sts)) {
        mutex_guard guard{msg.confirm_lock};
        msg.comm_err_latched = false;
        msg.is_confirmed = false;
        msg.unread = panel_is_error(last.msgT) ? err_stsdisp(last) : sts_prompt_get(last);
        LOG_LINE(panel_log_id, LOG_NOTICE, "mfp_msgevent_thread: comm_err,informsgconfirm:0\n");
    }
}

// Paper that stays in the feeder is no news any more.
void end_adf_news()
{
    JOB_TYPES job = ui_app_status_jobtype_get();
    if (!panel_is_copy_job(job) && !panel_is_scan_job(job))
        combsts_set(word_idle);
    pnl_sts_event_set(UI_EVT_REFRESH);
}

void handle(std::uint32_t events)
{
    auto take = [&events](ui_status_event event) {
        bool is_set = events >> event & 1;
        events &= ~(1u << event);
        return is_set;
    };
    if (take(ui_status_registration_begins))
        cloud_prompt_begin();
    if (take(ui_status_registration_ends))
        cloud_prompt_end();
    if (take(ui_status_prompt_key))
        cloud_prompt_take_key();
    if (take(ui_status_adf_paper_stands))
        end_adf_news();
    if (events == 0)
        return;
    if (cloud_prompt_active()) {
        apply_texts();
        cloud_prompt_check_status();
    } else {
        handle_status();
    }
}

void msg_task(std::uintptr_t)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "msg_task: UI err handle*****\n");
    for (;;) {
        handle(ui_status_event_wait());
        tx_thread_sleep(pass_ticks);
    }
}

}  // namespace

void msg_task_start()
{
    tx_event_flags_create(msg.events, "stsmsg_EventFlags");
    tx_mutex_create(msg.texts_lock, "ui_status_msg_semaphore", true);
    tx_mutex_create(msg.confirm_lock, "InfoConfirmSem", true);
    msg.power_uid = pwr_mgr_get_uid("mfp_ui");
    threads_start(msg.thread, "ui_Errhandle_task", msg_task);
}

void ui_status_event_set(ui_status_event event)
{
    if (event <= ui_status_registration_ends)
        tx_event_flags_set(msg.events, 1u << event, TX_OR);
}

void ui_status_show_again()
{
    ui_status_rec status = sts_msg();
    if (panel_is_error(status.msgT) || status.msgT == MSG_CONFIRM_PROMPT)
        ui_status_event_set(ui_status_reevaluate);
}

void ui_status_msg_listener(const char *text)
{
    {
        mutex_guard guard{msg.texts_lock};
        std::string_view topic = topic_of(text);
        waiting_text *place = find_place(topic);
        if (!place)
            return;
        std::snprintf(place->topic.data(), place->topic.size(), "%.*s",
                      static_cast<int>(topic.size()), topic.data());
        std::snprintf(place->text.data(), place->text.size(), "%s", text);
        place->number = ++msg.text_count;
    }
    ui_status_event_set(ui_status_text_arrived);
}

void info_confirm_lock()
{
    tx_mutex_get(msg.confirm_lock, TX_WAIT_FOREVER);
}

void info_confirm_unlock()
{
    tx_mutex_put(msg.confirm_lock);
}

bool informsgconfirm_get()
{
    return msg.is_confirmed;
}

void informsgconfirm_set(bool confirmed)
{
    msg.is_confirmed = confirmed;
}

bool notify_delay_active()
{
    return msg.holds;
}

void notify_delay_key_set()
{
    msg.key_ends_hold = true;
}
