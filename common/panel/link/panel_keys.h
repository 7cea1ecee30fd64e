// panel_keys.h: the keys of the control panel, as its controller reports them.
//
// At most one key waits. A key that comes while another waits is lost.
#pragma once

#include <cstdint>

enum panel_key : std::uint8_t {
    KEY_NONE,
    KEY_PWRSAVE_WAKEUP,
    KEY_BILLCOPY,
    KEY_WIFI,
    KEY_SCAN,
    KEY_COPY,
    KEY_DOWN,
    KEY_OK,
    KEY_IDCOPY,
    KEY_RETURN,
    KEY_START,
    KEY_STOP,
    KEY_MENU,
    KEY_UP,
    KEY_UP_HOLD,  // held for a second
    KEY_DOWN_HOLD,
    KEY_WIFI_HOLD,
    KEY_HOLD_RELEASE,    // after one of these three
    KEY_LAST_CODE = 34,  // those before it are on panels with a fax
};

// Takes the key that waits; KEY_NONE without one. A key restarts the idle time of the menus, and of
// a printer that neither warms up nor saves power.
panel_key panel_key_get();
// The same, for a dialog that has reserved the keys: panel_key_get() returns KEY_NONE meanwhile.
panel_key panel_key_get_modal();
void panel_keys_reserve(bool reserved);
bool panel_keys_reserved_get();

// Repeats a held up or down key. Call it in each pass with the key just read; returns the key to
// act on. While a key is held it raises UI_EVT_KEY, so that the caller's next wait returns. The
// period falls to a half after `acceleration` seconds, and later to a quarter; 0: never.
panel_key panel_key_repeat(panel_key key, std::uint32_t period_ticks = 60,
                           std::uint32_t acceleration = 0);

// For the log, such as "KEY_OK".
const char *panel_key_name(std::uint8_t key);
