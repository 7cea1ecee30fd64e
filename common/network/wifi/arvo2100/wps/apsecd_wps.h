// apsecd_wps.h: others join the printer's own network by Wi-Fi Protected Setup.
//
// Until somebody has joined, or wps_walk_time_s are over, the network's beacons say that the
// printer waits for a guest. The driver reports the end with wps_ended(). All of this runs in its
// event thread (../system/events.h).
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// Begins anew if it runs already. An empty PIN stands for a press of the button. Returns 0, or -1
// for a PIN that hasn't eight characters, while the network is off, and when it has a WEP key,
// which can't be told.
int apsecd_wps_start(arvowifi_vif &vif, std::string_view pin);
// Returns 0, or -1 when nobody was waited for.
int apsecd_wps_stop(arvowifi_vif &vif);
