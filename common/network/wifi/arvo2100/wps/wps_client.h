// wps_client.h: the station joins a network by Wi-Fi Protected Setup.
//
// Looks for a network whose registrar waits for somebody, registers there and stores the network in
// the station's settings. wps_ended() tells when that is over. In the event thread.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// Each returns 0 or -1.
int wpas_wps_start_pbc(arvowifi_vif &vif);
int wpas_wps_start_pin(arvowifi_vif &vif, std::string_view pin);
int wpas_wps_cancel(arvowifi_vif &vif);
