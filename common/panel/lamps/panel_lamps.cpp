#include "common/panel/lamps/panel_lamps.h"

#include "common/network/link/net_link.h"
#include "common/panel/lamps/panel_timers.h"
#include "common/panel/lamps/wifi_attempt.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/link/panel_link.h"
#include "common/panel/screens/ui_state.h"
#include "common/panel/status/message_task.h"
#include "common/system/platform/platform.h"

namespace {

struct {
    panel_lamp_states states;
    panel_word last_state = word_none;  // of the status that sts_led_update() got last
} lamps = {
    .states = {lamp_off, lamp_off, lamp_off, lamp_off, lamp_off, lamp_off, lamp_off, lamp_off}};

void light(panel_lamp lamp, panel_lamp_state state)
{
    lamps.states[lamp] = state;
}

void show_mode(panel_lamp_state copy, panel_lamp_state scan)
{
    light(lamp_copy, copy);
    light(lamp_scan, scan);
}

// These three light one of the lamps ready, error and sleep, and switch the others off.
void show_ready(panel_lamp_state state)
{
    light(lamp_ready, state);
    light(lamp_error, lamp_off);
    light(lamp_sleep, lamp_off);
}

void show_error()
{
    light(lamp_error, lamp_on);
    light(lamp_ready, lamp_off);
    light(lamp_sleep, lamp_off);
}

void show_sleep()
{
    lamps.states.fill(lamp_off);
    light(lamp_sleep, lamp_on);
}

void test_lamps()
{
    lamps.states.fill(lamp_on);
    light(lamp_sleep, lamp_off);
    light(lamp_error, lamp_off);
}

void end_test(const ui_status_rec &status)
{
    lamps.states.fill(lamp_off);
    if (panel_is_error(status.msgT))
        show_error();
    else
        show_ready(lamp_on);
}

// Ready and error at rest. Both together mean that toner is low.
void led_status_pattern(const ui_status_rec &status)
{
    if (panel_is_error(status.msgT))
        return;
    show_ready(lamp_on);
    if (status.sts == word_toner_low)
        light(lamp_error, lamp_on);
}

// --- the Wi-Fi lamp

// On a printer without Wi-Fi, its key and its lamp are for saving toner.
panel_lamp_state choose_wifi_lamp()
{
    if (!plat_wifi_supported())
        return plat_oem_settings().toner_save ? lamp_on : lamp_off;
    if (net_link_get_ethernet_state())
        return lamp_off;
    if (wifi_attempt.link == Link_Connected)
        return lamp_on;
    if (wifi_attempt.link == Link_Device_Connecting || wifi_attempt.is_wps || panel_wifi_wps_runs())
        return lamp_blinks_fast;
    return wifi_attempt.link == Link_Connecting ? lamp_blinks : lamp_off;
}

// An attempt ends with its success, or when somebody plugs a cable in.
void follow_attempt()
{
    if (wifi_attempt.link != Link_Connected && !net_link_get_ethernet_state())
        return;
    wifi_attempt.is_wps = false;
    if (wifi_timeout_running())
        wifi_timeout_stop();
}

// --- the others, by the screen on show

bool has(std::uint32_t events, wifimgr_request request)
{
    return events >> request & 1;
}

void show_work(std::uint32_t events, const ui_status_rec &status)
{
    if (has(events, led_ready))
        show_ready(lamp_on);
    else if (has(events, led_scan_from_copy) || has(events, led_id_scan))
        show_ready(lamp_blinks_slowly);
    else if (panel_is_error(status.msgT))
        return;
    else if (has(events, led_working))
        show_ready(lamp_blinks_slowly);
    else if (has(events, led_waits_for_user))
        show_ready(lamp_blinks);
}

// A message that waits for the user's OK is shown as an error.
void show_scan_start(std::uint32_t events, const ui_status_rec &status)
{
    bool is_error = panel_is_error(status.msgT);
    if (status.msgT == MSG_JOB || (has(events, led_working) && !is_error)) {
        show_ready(lamp_blinks_slowly);
    } else if (has(events, led_ready) || !is_error) {
        bool message_waits = !informsgconfirm_get();
        if (message_waits)
            show_error();
        else
            show_ready(lamp_on);
    }
}

void show_screen(std::uint32_t events, const ui_status_rec &status)
{
    switch (ui_mode_get()) {
    case ui_mode_copying:
    case ui_mode_printing:
        show_work(events, status);
        break;
    case ui_mode_scanning:
        show_scan_start(events, status);
        break;
    case ui_mode_copy_home:
        show_mode(lamp_on, lamp_off);
        led_status_pattern(status);
        break;
    case ui_mode_id_copy_home:
    case ui_mode_bill_copy_home:
    case ui_mode_menu:
        show_mode(lamp_off, lamp_off);
        led_status_pattern(status);
        break;
    case ui_mode_scan_home:
    case ui_mode_scan_merge_home:
        show_mode(lamp_off, lamp_on);
        led_status_pattern(status);
        break;
    case ui_mode_next_page:
        show_ready(lamp_blinks);
        break;
    default:
        break;
    }
}

}  // namespace

// Low toner right after an open door asks for no lamp: the engine's warm-up is about to follow.
void sts_led_update(const ui_status_rec &status)
{
    bool is_new = status.sts != lamps.last_state;
    bool rests = status.msgT == MSG_READY || status.msgT == MSG_JOB;
    if (panel_is_error(status.msgT))
        wifimgr_event_post(led_error);
    else if (is_new && rests && (status.sts == word_idle || status.sts == word_warm_up))
        wifimgr_event_post(led_ready);
    else if (is_new && rests && status.sts == word_toner_low && lamps.last_state != word_door_open)
        wifimgr_event_post(led_toner_low);
    else if (is_new && rests && status.sts == word_sleep && !ui_mode_is_pwrsave())
        wifimgr_event_post(led_sleep);
    else if (is_new && status.msgT == MSG_CONFIRM_PROMPT)
        wifimgr_event_post(led_waits_for_user);
    else if (is_new && status.msgT == MSG_JOB)
        wifimgr_event_post(led_working);
    lamps.last_state = status.sts;
}

void update_LedSts(std::uint32_t events)
{
    ui_status_rec status = sts_msg();
    follow_attempt();
    // Both requests are there when the test has ended before this thread came to run.
    if (has(events, led_test_ends))
        end_test(status);
    else if (has(events, led_test))
        test_lamps();
    if (has(events, led_error) || has(events, led_attention))
        show_error();
    else if (ui_mode_is_pwrsave())
        show_sleep();
    else
        show_screen(events, status);
    if (!ui_mode_is_pwrsave() && ui_mode_get() != ui_mode_none)
        light(lamp_wifi, choose_wifi_lamp());
    panel_link_light(lamps.states);
}
