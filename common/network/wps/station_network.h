// station_network.h: what the station says of itself to registrars, and the network that one tells
// it.
#pragma once

#include "common/network/wps/wps_session.h"

// Whole elements. A registrar admits only those that have sent both.
std::vector<std::uint8_t> wps_build_probe_request_ie(const wps_device_data &device,
                                                     const wps_uuid &uuid,
                                                     std::uint16_t password_id);
std::vector<std::uint8_t> wps_build_assoc_request_ie(const wps_device_data &device);

// Puts the network into the station's settings. Returns 0, or -1 when the printer can't join it.
int wps_store_network(const wps_credential &credential);
