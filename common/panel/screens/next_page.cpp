/*
 * Turns the scanner's wait for another original into lamp events, a ui mode and a timer, and a
 * timeout back into a key press.
 */
#include "common/panel/screens/next_page.h"

#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/panel_events.h"

next_page_question::next_page_question(ui_mode working_mode) : working_mode_{working_mode}
{
    ui_mode_set(working_mode);
    wifimgr_event_post(led_working);
}

next_page_question::~next_page_question()
{
    pnl_timeout_event_set(NEXTPAGE_TIMEOUT_CNT_STOP_EVT);
}

void next_page_question::run_timeout(bool on)
{
    // follow() calls this in each pass, so an event goes out only when the value changes.
    if (on != timeout_runs_)
        pnl_timeout_event_set(on ? NEXTPAGE_TIMEOUT_CNT_START_EVT : NEXTPAGE_TIMEOUT_CNT_STOP_EVT);
    timeout_runs_ = on;
}

void next_page_question::ask_for_back_sides()
{
    run_timeout(false);
    panel_inform(panel_text::adf_paper_empty);
}

void next_page_question::follow(bool waits, panel_screen &screen, bool busy)
{
    if (waits != waits_)
        wifimgr_event_post(waits ? led_waits_for_user : led_working);
    waits_ = waits;
    // `busy` only holds back the start: once timeout_runs_ is true, a count goes on through an
    // error until the wait ends.
    run_timeout(waits && (timeout_runs_ || !busy));
    ui_mode_set(waits ? ui_mode_next_page : working_mode_);
    if (waits && screen.events & UI_EVT_NEXTPAGE_TIMEOUT) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "ui mode %d:wait next T out\n", working_mode_);
        screen.key = KEY_OK;
    }
}
