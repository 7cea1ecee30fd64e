#include "common/panel/lamps/panel_timers.h"

#include <utility>

#include "common/network/link/net_link.h"
#include "common/panel/lamps/wifi_attempt.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/system/platform/platform.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t count_ticks = 2;
constexpr unsigned per_second = TX_TICKS_PER_SECOND / count_ticks;
constexpr std::uint32_t wifi_sample_ticks = 20;
constexpr unsigned wifi_samples_per_wake = 50;  // each 10 s, the printer's idle time begins anew
constexpr std::uint32_t wifi_timeout_ticks = 120 * TX_TICKS_PER_SECOND;

void do_nothing() {}

// Periods are numbers of `count_ticks`.
struct count_rule {
    panel_count_request start;
    panel_count_request stop;  // the menu's count begins anew instead
    unsigned tick_period = 0;  // 0: none
    std::uint32_t tick = 0;    // an event
    unsigned longest;
    void (*end)() = do_nothing;
    void (*stopped)() = do_nothing;
};

constexpr count_rule rules[] = {
    {.start = MENU_TIMEOUT_CNT_START_EVT,
     .stop = MENU_TIMEOUT_CNT_RESTART_EVT,
     .longest = 60 * per_second,
     .end = [] { pnl_sts_event_set(UI_EVT_MENU_TIMEOUT); }},
    {.start = NEXTPAGE_TIMEOUT_CNT_START_EVT,
     .stop = NEXTPAGE_TIMEOUT_CNT_STOP_EVT,
     .tick_period = 2 * per_second,
     .tick = UI_EVT_NEXTPAGE_TICK,
     .longest = 2960,  // 59.2 s
     .end = [] { pnl_sts_event_set(UI_EVT_NEXTPAGE_TIMEOUT); }},
    {.start = WPS_TIMEOUT_CNT_START_EVT,
     .stop = WPS_TIMEOUT_CNT_STOP_EVT,
     .tick_period = 10 * per_second,
     .tick = UI_EVT_WIFI_STATUS,
     .longest = 121 * per_second,
     .end = [] { pnl_sts_event_set(UI_EVT_WPS_TIMEOUT); },
     .stopped =
         [] {
             if (net_link_get_ethernet_state())
                 pnl_sts_event_set(UI_EVT_WPS_TIMEOUT);
         }},
    {.start = SCANSTS_TIMEOUT_CNT_START_EVT,
     .stop = SCANSTS_TIMEOUT_CNT_STOP_EVT,
     .tick_period = 2 * per_second,
     .tick = UI_EVT_SCANSTS_TICK,
     .longest = 120 * per_second},
    {.start = ENTER_LP_TIME_CNT_START_EVT,
     .stop = ENTER_LP_TIME_CNT_STOP_EVT,
     .tick_period = per_second / 5,
     .tick = UI_EVT_LP_TICK,
     .longest = 60 * per_second},
    {.start = ADF_PAPER_STAND_TIME_CNT_START_EVT,
     .stop = ADF_PAPER_STAND_TIME_CNT_STOP_EVT,
     .longest = 3 * per_second,
     .end = [] { ui_status_event_set(ui_status_adf_paper_stands); }},
};

// What the Wi-Fi lamp depends on.
struct network_state {
    wifi_link_status_t link = Link_Down;
    bool is_wired = false;
    bool runs_wps = false;
    bool operator==(const network_state &) const = default;
};

struct {
    tx_timer counts;
    tx_timer wifi_status;
    tx_timer wifi_limit;
    bool exist = false;
    unsigned values[std::size(rules)] = {};
    unsigned wifi_samples = 0;
    network_state network;
} timers;

// --- the counts

void stop(const count_rule &rule, unsigned &value)
{
    value = 0;
    bool only_restarts = rule.start == MENU_TIMEOUT_CNT_START_EVT;
    pnl_timeout_event_take(only_restarts ? rule.stop : rule.start | rule.stop);
    rule.stopped();
}

void advance(const count_rule &rule, unsigned &value)
{
    if (rule.start == MENU_TIMEOUT_CNT_START_EVT && plat_oem_settings().menu_timeout != 1)
        return;
    ++value;
    if (value >= rule.longest) {
        value = 0;
        pnl_timeout_event_take(rule.start);
        rule.end();
    } else if (rule.tick_period != 0 && value % rule.tick_period == 0) {
        pnl_sts_event_set(rule.tick);
    }
}

void count(std::uintptr_t)
{
    std::uint32_t requests = pnl_timeout_event_peek(~0u);
    if (requests == 0)
        tx_timer_deactivate(timers.counts);  // the next request starts it again
    for (std::size_t i = 0; i < std::size(rules); ++i) {
        if (requests & rules[i].stop)
            stop(rules[i], timers.values[i]);
        else if (requests & rules[i].start)
            advance(rules[i], timers.values[i]);
        else
            timers.values[i] = 0;
    }
}

// --- Wi-Fi

// The printer stays awake while it connects.
void keep_awake(bool is_connecting)
{
    if (is_connecting) {
        ++timers.wifi_samples;
        if (timers.wifi_samples % wifi_samples_per_wake == 0)
            pwr_mgr_start_idle_timer();
    } else if (timers.wifi_samples != 0) {
        timers.wifi_samples = 0;
        pwr_mgr_start_idle_timer();
    }
}

void wifi_sts_timer(std::uintptr_t)
{
    const wifi_link_status_t link = panel_wifi_get_link();
    const network_state now = {link, net_link_get_ethernet_state(), panel_wifi_wps_runs()};
    const network_state before = std::exchange(timers.network, now);
    const bool wps_ended = before.runs_wps && !now.runs_wps;
    if (link != before.link || wps_ended)
        pnl_sts_event_set(UI_EVT_WIFI_STATUS);
    if (now != before)
        wifimgr_event_post(led_wifi_changed);
    if (wps_ended && panel_wifi_wps_failed()) {
        wifi_attempt.is_wps = false;
        wifi_timeout_stop();
    }
    wifi_attempt.link = link;
    keep_awake(wifi_attempt.is_wps || link == Link_Connecting || link == Link_Device_Connecting);
}

void wifi_timer(std::uintptr_t)
{
    if (wifi_attempt.link == Link_Connected)
        return;
    LOG_LINE(panel_log_id, LOG_NOTICE, "wifi_timer:wifi timeout,link:%d\n", wifi_attempt.link);
    wifi_attempt_cancel();
}

}  // namespace

void mfp_ui()
{
    tx_timer_create(timers.counts, "menu_timeout_cnt_timer", count, 0, count_ticks, count_ticks,
                    true);
    tx_timer_create(timers.wifi_limit, "mfp_ui_wifi_time_out_ctrl", wifi_timer, 0,
                    wifi_timeout_ticks, 0, false);
    tx_timer_create(timers.wifi_status, "mfp_ui_wifi_sts_update", wifi_sts_timer, 0,
                    wifi_sample_ticks, wifi_sample_ticks, plat_wifi_supported() != 0);
    timers.exist = true;
}

void panel_timers_count()
{
    if (timers.exist)
        tx_timer_activate(timers.counts);
}

void wifi_timeout_start()
{
    tx_timer_deactivate(timers.wifi_limit);
    tx_timer_change(timers.wifi_limit, wifi_timeout_ticks, 0);
    bool runs = tx_timer_activate(timers.wifi_limit) == TX_SUCCESS;
    LOG_LINE(panel_log_id, LOG_NOTICE, "wifi time out crtl:timer start %s\n", runs ? "OK" : "NG");
}

void wifi_timeout_stop()
{
    bool stopped = tx_timer_deactivate(timers.wifi_limit) == TX_SUCCESS;
    pnl_timeout_event_set(WPS_TIMEOUT_CNT_STOP_EVT);
    LOG_LINE(panel_log_id, LOG_NOTICE, "wifi time out crtl:timer stop %s\n", stopped ? "OK" : "NG");
}

bool wifi_timeout_running()
{
    return timers.wifi_limit.alarm.set;
}
