// wifi_attempt.h: what Wi-Fi is doing for the user at present. For the Wi-Fi key, the lamps and the
// timers.
#pragma once

#include <cstdint>

#include "common/panel/lamps/panel_wifi.h"

enum class wifi_action : std::uint8_t {
    none,
    switch_off,  // the station
    end_wps_and_switch_off,
    begin_wps,
};

struct wifi_attempt_state {
    wifi_link_status_t link = Link_Down;     // as last seen
    bool is_wps = false;                     // the user has begun WPS
    wifi_action action = wifi_action::none;  // for the Wi-Fi manager's thread
};
extern wifi_attempt_state wifi_attempt;

// Ends what runs, and has the lamps show it.
void wifi_attempt_cancel();
