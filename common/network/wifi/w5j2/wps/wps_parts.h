// wps_parts.h: what the sources of this folder share. All in the thread of Wi-Fi Protected Setup.
#pragma once

#include <string>

#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/supplicant/l2_packet.h"
#include "common/network/wps/eap_wsc.h"
#include "common/network/wps/wps.h"

// How the two sides of a registration know each other: by a PIN, or since a button is pushed.
struct wps_method {
    std::string password;       // the PIN, or wps_button_password
    std::uint16_t password_id;  // a wps_password_id

    bool is_button() const { return password_id == WPS_PASSWORD_BUTTON; }
};

// How the printer calls itself.
const wps_device_data &wps_party_defaults();
wps_uuid wps_device_uuid();

// Somebody has cancelled the session, or the module has gone. It stays so until the next session.
bool wps_user_abort();

// So often a frame goes out when nobody answers.
constexpr unsigned wps_frame_attempts = 3;

// --- wps_station.cpp

// Looks for a registrar, in any network or in the one of this name, and has the station register
// there. Returns how that ended.
wps_state_t wps_enrollee_start(const wps_method &method, const char *ssid);

// --- wps_scan_table.cpp

void wps_print_networks(const std::vector<w5j2_network> &waiting, const wps_method &method);

// --- wps_exchange.cpp: the station registers at the network that it has joined

enum class wps_exchange_end : std::uint8_t {
    registered,
    refused,
    unserved,  // the registrar doesn't answer, or can't serve the printer yet
    aborted,
};
// `patience_ms` is how long each message may take.
wps_exchange_end wps_start_exchange(wps_session &session, const wifi_address &registrar,
                                    unsigned patience_ms);

// --- wps_access_point.cpp

// Waits for a guest and registers it. Returns how that ended.
wps_state_t wps_registrar_start(const wps_method &method);

// --- wps_elements.cpp: what the printer's own network says in its beacons and probe responses

// Adds the elements that say that it waits for a guest. Returns 0 or -1.
int wps_registrar_set_ie(const wps_method &method);
// Removes them.
void wps_registrar_clear_ie();
