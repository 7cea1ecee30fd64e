// apsecd_wps.h: others join the printer's own network by Wi-Fi Protected Setup.
//
// Until somebody has joined, or wps_walk_time_s are over, the network's beacons say that the
// printer waits for a guest. wps_ended() tells the end. In the event thread.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// An empty PIN stands for a press of the button. Both return 0 or -1.
int apsecd_wps_start(arvowifi_vif &vif, std::string_view pin);
int apsecd_wps_stop(arvowifi_vif &vif);
