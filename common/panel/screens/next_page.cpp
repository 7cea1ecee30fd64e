#include "common/panel/screens/next_page.h"

#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/panel_events.h"

next_page_question::next_page_question(std::uint8_t work) : work_{work}
{
    ui_mode_set(work);
    wifimgr_event_post(led_working);
}

next_page_question::~next_page_question()
{
    pnl_timeout_event_set(NEXTPAGE_TIMEOUT_CNT_STOP_EVT);
}

void next_page_question::count(bool on)
{
    if (on != counts_)
        pnl_timeout_event_set(on ? NEXTPAGE_TIMEOUT_CNT_START_EVT | SCANSTS_TIMEOUT_CNT_STOP_EVT
                                 : NEXTPAGE_TIMEOUT_CNT_STOP_EVT);
    counts_ = on;
}

void next_page_question::ask_for_back_sides()
{
    count(false);
    panel_inform(panel_text::adf_paper_empty);
}

void next_page_question::follow(bool waits, panel_screen &screen, bool busy)
{
    if (waits != waits_)
        wifimgr_event_post(waits ? led_waits_for_user : led_working);
    waits_ = waits;
    count(waits && (counts_ || !busy));
    ui_mode_set(waits ? ui_mode_copy_waits : work_);
    if (waits && screen.events & UI_EVT_NEXTPAGE_TIMEOUT) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "ui mode %d:wait next T out\n", work_);
        screen.key = KEY_OK;
    }
}
