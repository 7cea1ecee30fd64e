// wifi_manager.h: the Wi-Fi key, and the thread "ui_wifimgr_task", which does what takes long and
// then sets the lamps.
#pragma once

#include <cstdint>

#include "common/panel/link/panel_keys.h"

void wifimgr_start();

// What has happened. Any thread or timer may post one.
enum wifimgr_request : std::uint8_t {
    // The lamps are chosen anew, by the printer's state alone.
    led_wifi_changed = 0,
    led_wifi_acts = 1,
    led_redraw = 2,
    led_copy_home = 3,
    led_id_copy_home = 4,
    led_scan_home = 5,
    led_toner_low = 12,
    led_toner_save = 13,
    led_menu = 15,
    led_sleep = 16,

    // The lamps also show the request itself.
    led_ready = 6,
    led_scan_from_copy = 7,
    led_id_scan = 8,
    led_working = 9,
    led_waits_for_user = 10,
    led_attention = 11,
    led_error = 14,
    led_test = 17,  // at power-on: all on but error and sleep
    led_test_ends = 18,
};
void wifimgr_event_post(wifimgr_request request);

// What KEY_WIFI, KEY_WIFI_HOLD and KEY_STOP do for Wi-Fi. The screens call it. On a printer without
// Wi-Fi the first two switch toner saving on or off.
void press_WiFi(panel_key key);
// Begins a WPS connection, or ends what Wi-Fi does at present.
void wps_connect();
