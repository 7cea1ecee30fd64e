// screens.h: the screens of the panel, by the states that they are entered with. Each returns the
// next state; UI_STATE_BACK stands for the home of the state it was entered with.
#pragma once

#include <cstdint>

#include "common/panel/screens/ui_state.h"

class panel_screen;

uiapp_state_t CP_idle(uiapp_state_t state);             // the homes for copies
uiapp_state_t CP_copying(uiapp_state_t state);          // while they are made
uiapp_state_t CP_tell_of_loss(uiapp_state_t state);     // before a home: see CP_has_lost_copies()
uiapp_state_t scan_idle(uiapp_state_t state);           // the homes for scans
uiapp_state_t mfp_uiapp_scanning(uiapp_state_t state);  // while any scan runs
uiapp_state_t UI_printing(uiapp_state_t state);
uiapp_state_t UI_pwrsave(uiapp_state_t state);

// A copy was given up, but not by the STOP key: by the feeder, by a lack of memory, by a
// host. True until the user has read that.
bool CP_has_lost_copies();

// Whether paper was put into the tray, and the user wants to be asked which it is. `events` is a
// set of panel_event.
bool panel_asks_about_paper(std::uint32_t events);

// What every home does: asks about new paper in the tray, and tells of paper in the feeder. Returns
// UI_STATE_STAY for the home to go on, or the state that it must leave for.
uiapp_state_t panel_home_tell_of_paper(const panel_screen &screen);
