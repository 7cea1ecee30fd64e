#include "common/panel/lamps/wifi_manager.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/link/net_link.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/panel_lamps.h"
#include "common/panel/lamps/panel_timers.h"
#include "common/panel/lamps/wifi_attempt.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/ui_state.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/texts/panel_texts.h"
#include "common/print/reports/internal_page.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

wifi_attempt_state wifi_attempt;

namespace {

constexpr std::uint32_t all_requests = (1u << (led_test_ends + 1)) - 1;
constexpr std::uint32_t pass_ticks = 5;    // requests that come meanwhile are served together
constexpr std::uint32_t hint_ticks = 500;  // to read what to do at the router

struct {
    tx_event_flags events;
    tx_thread thread;
} manager;

// --- the thread

void wifi_mgr_action()
{
    switch (std::exchange(wifi_attempt.action, wifi_action::none)) {
    case wifi_action::none:
        break;
    case wifi_action::switch_off:
        LOG_LINE(panel_log_id, LOG_NOTICE, "wifi_mgr:stop wifi-2-\n");
        panel_wifi_stop();
        break;
    case wifi_action::end_wps_and_switch_off:
        LOG_LINE(panel_log_id, LOG_NOTICE, "wifi_mgr:stop wps-2-\n");
        panel_wifi_stop_wps();
        panel_wifi_stop();
        break;
    case wifi_action::begin_wps:
        LOG_LINE(panel_log_id, LOG_NOTICE, "wifi_mgr:start new wps connect-2-\n");
        panel_wifi_begin_wps();
        break;
    }
}

void wifimgr_task(std::uintptr_t)
{
    SysWaitForInit();
    mfp_ui();  // creates the panel's timers
    for (;;) {
        std::uint32_t events = 0;
        tx_event_flags_get(manager.events, all_requests, TX_OR_CLEAR, &events, TX_WAIT_FOREVER);
        wifi_mgr_action();
        update_LedSts(events);
        tx_thread_sleep(pass_ticks);
    }
}

// --- the key

void switch_toner_save()
{
    std::uint8_t on = plat_oem_settings().toner_save == 0;
    plat_set_oem_setting(&oem_settings_record::toner_save, on);
    wifimgr_event_post(led_toner_save);
    LOG_LINE(panel_log_id, LOG_NOTICE, "press_WiFi: one key for toner save:%d\n", on);
}

// The page tells how to connect, so the printer's own network must be on the air.
void print_setup_page()
{
    panel_wifi_open_access_point();
    bool is_connecting =
        wifi_attempt.link == Link_Connecting || wifi_attempt.link == Link_Device_Connecting;
    if (!is_connecting && !panel_is_wifi_job() && sts_msg().msgT == MSG_READY &&
        warmflg_get() != warmup_runs && !wifi_timeout_running() && ui_idle_reached_get())
        ipage_print_request(ipage_wifi_wizard);
}

void log_key(const char *format)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, format, wifi_intf_get_sta_status(), wifi_attempt.link);
}

const char *describe_cancel()
{
    if (wifi_attempt.link == Link_Connected)
        return "wps_connect:WIFI_HOLD,turn off wifi,wifi_sts:%d,linka:%d\n";
    if (wifi_attempt.link == Link_Down || wifi_attempt.link == Link_Error)
        return "wps_connect:cancel WPS when wifi Link_Down/Error,wifi_sts:%d,link:%d\n";
    return panel_wifi_wps_runs()
               ? "wps_connect:WIFI_HOLD,Cancel WPS search,wifi_sts:%d,link:%d-1-\n"
               : "wps_connect:WIFI_HOLD,Cancel wifi connect,wifi_sts:%d,link:%d\n";
}

void begin_wps()
{
    log_key(wifi_attempt.link == Link_Down
                ? "wps_connect:KEY_WIFI when Link_Down,start WPS,wifi_sts:%d,link:%d\n"
                : "wps_connect:KEY_WIFI when Link_Err,start WPS,wifi_sts:%d,link:%d\n");
    wifi_attempt.is_wps = true;
    if (!wifi_timeout_running())
        wifi_timeout_start();
    wifi_attempt.action = wifi_action::begin_wps;
    wifimgr_event_post(led_wifi_acts);
    lcd_show_lines(panel_text_get(panel_text::press_wps_on_router), "");
    tx_thread_sleep(hint_ticks);
    ui_status_show_again();
}

// Whether the menu has begun WPS with a PIN. Ending that leaves the station switched on.
bool menu_runs_wps()
{
    return wifi_intf_is_station_in_wps() && !wifi_attempt.is_wps;
}

}  // namespace

void wifimgr_start()
{
    tx_event_flags_create(manager.events, "wifimgr_EventFlags");
    threads_start(manager.thread, "ui_wifimgr_task", wifimgr_task);
}

void wifimgr_event_post(wifimgr_request request)
{
    DBG_ASSERT(request <= led_test_ends);
    tx_event_flags_set(manager.events, 1u << request, TX_OR);
}

void wifi_attempt_cancel()
{
    bool has_wps = wifi_attempt.is_wps || panel_wifi_wps_runs();
    wifi_attempt.action = has_wps ? wifi_action::end_wps_and_switch_off : wifi_action::switch_off;
    wifi_attempt.is_wps = false;
    wifimgr_event_post(led_wifi_acts);
}

void wps_connect()
{
    if (panel_wifi_rests() && !wifi_attempt.is_wps) {
        begin_wps();
        return;
    }
    log_key(describe_cancel());
    if (menu_runs_wps())
        panel_wifi_stop_wps();
    else
        wifi_attempt_cancel();
    wifi_timeout_stop();
}

void press_WiFi(panel_key key)
{
    if (!plat_wifi_supported()) {
        if (key != KEY_STOP)
            switch_toner_save();
        return;
    }
    bool is_wired = net_link_get_ethernet_state();
    if (key == KEY_WIFI)
        print_setup_page();
    else if (is_wired)
        LOG_LINE(panel_log_id, LOG_NOTICE, "press_WiFi:ethernet line insert,please remove it\n");
    else if (key == KEY_WIFI_HOLD)
        wps_connect();
    else if (key == KEY_STOP && (wifi_timeout_running() || menu_runs_wps()) && !panel_is_wifi_job())
        wps_connect();
}
