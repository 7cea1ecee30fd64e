// wps_client.h: the station joins a network by Wi-Fi Protected Setup.
//
// Leaves the present network, looks for one whose registrar waits for somebody, registers there and
// stores that network in the station's settings. The driver reports the end with wps_ended(). All
// of this runs in its event thread (../system/events.h).
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// Begin anew if it runs already. Return 0, or -1 for a PIN that hasn't eight characters.
int wpas_wps_start_pbc(arvowifi_vif &vif);
int wpas_wps_start_pin(arvowifi_vif &vif, std::string_view pin);
// Returns 0, or -1 when nothing runs.
int wpas_wps_cancel(arvowifi_vif &vif);
