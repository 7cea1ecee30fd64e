// w5j2_wps.h: Wi-Fi Protected Setup with a W5J2.
//
//     MSG_WPS_START ─ wifi_chip::start_wps() ─ wps_main() ─┬─ the station: search, join, register
//                                                          └─ the printer's own network: admit a
//                                                          guest
//
// The messages are those of common/network/wps. Here is what they need of the module, and when a
// session ends.
#pragma once

#include <cstdint>

// Runs a session and reports its end with wps_ended(). In the thread of Wi-Fi Protected Setup. The
// texts may be null. Returns 0, or -1 for a PIN that can't be one.
int wps_main(std::uint8_t vif, const char *ssid, const char *pin);
