// panel_lamps.h: which lamps of the panel are lit, and how.
//
// The Wi-Fi manager's thread works them out after each of its requests: see wifi_manager.h.
#pragma once

#include <cstdint>

#include "common/panel/status/panel_status.h"

// The places in panel_lamp_states. The first and the last place, 0 and 7, have no name here: their
// lamps light only in the test at power-on.
enum panel_lamp : std::uint8_t {
    lamp_copy = 1,
    lamp_scan,
    lamp_sleep,
    lamp_wifi,
    lamp_ready,
    lamp_error,
};

enum panel_lamp_state : std::uint8_t {
    lamp_off = 1,
    lamp_on,
    lamp_blinks_slowly,
    lamp_blinks,
    lamp_blinks_fast,
};

// Asks the Wi-Fi manager for the lamps that a new status needs. For the message task.
void sts_led_update(const ui_status_rec &status);

// Works the lamps out anew. `events` has the bit 1 << request for each wifimgr_request.
void update_LedSts(std::uint32_t events);
