// station_network.h: what the station says of itself to registrars, and the network that one tells
// it.
#pragma once

#include "common/network/wps/wps_session.h"

// Whole elements of 802.11, for the requests in their names. A registrar admits only stations that
// have sent both. The password_id is a wps_password_id.
std::vector<std::uint8_t> wps_build_probe_request_ie(const wps_device_data &device,
                                                     const wps_uuid &uuid,
                                                     std::uint16_t password_id);
std::vector<std::uint8_t> wps_build_assoc_request_ie(const wps_device_data &device);

// Puts the network into the station's settings and switches the station on. Returns 0, or -1 when
// the printer can't join such a network: then the settings stay as they are.
int wps_store_network(const wps_credential &credential);
