// homes.h: the home screens, and the states of the screens that return to each.
#pragma once

#include <cstdint>

#include "common/panel/link/panel_keys.h"
#include "common/panel/screens/ui_state.h"

struct panel_home {
    uiapp_state_t state;
    panel_key key;  // leads here
    // The states that the other screens are entered with from here. Homes for scans share some.
    uiapp_state_t menu;
    uiapp_state_t copying;
    uiapp_state_t scanning;
    uiapp_state_t printing;
    uiapp_state_t power_save;
};

// The home of a state; the copy home for a state that has none.
const panel_home &panel_home_of(uiapp_state_t state);
// The home that a key leads to, or null. Of the two for scans, that of single pages.
const panel_home *panel_home_by_key(panel_key key);
