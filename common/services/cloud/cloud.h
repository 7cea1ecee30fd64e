// cloud.h: the cloud print client, which isn't set up in this product: it has no settings and no
// thread, and answers accordingly.
#pragma once

#include <cstdint>

enum gcpp_connection_state : std::uint8_t {
    gcpp_not_configured,
    gcpp_connecting,
    gcpp_offline,
    gcpp_online,
};
gcpp_connection_state gcpp_get_connection_state();

// With `refresh` the service is asked first.
bool gcpp_get_registered(bool refresh);
// Return null when there is none.
const char *gcpp_get_printer_id(bool refresh);
const char *gcpp_get_service_url();

// The printer's local interface for registrations.
constexpr std::uint16_t gcpp_privet_port = 57316;
std::uint16_t gcpp_get_privet_port();
bool gcpp_local_discovery_active();

// The user's answer to a registration. Return 0, or -1 when none waits.
int gcpp_oem_registration_confirm();
int gcpp_registration_cancel();
