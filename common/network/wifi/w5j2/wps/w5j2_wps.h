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

// Runs a session of an interface, WIFI_INTF_STA or WIFI_INTF_UAP, in the thread of Wi-Fi Protected
// Setup. With null for the PIN, a button is pushed; with null for the name, the station joins any
// network. Returns 0 when it has reported the end with wps_ended(), or -1 for a PIN that can't be
// one.
int wps_main(std::uint8_t vif, const char *ssid, const char *pin);
