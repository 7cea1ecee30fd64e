// service_settings.h: the stored switches of the network's small services, the printer's Bonjour
// name and its SNMP community. Each can also be reached as an OID, such as OID_NETWORK_LPD_ENABLED.
//
// Any thread may call.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum class net_service : std::uint8_t { lpd, bonjour, snmp, llmnr, nbns, slp };

// All are on by default.
bool net_service_is_enabled(net_service service);
// Returns 0, or -1 when the change couldn't be stored and holds for this run only.
int net_service_set_enabled(net_service service, bool enabled);

constexpr std::size_t net_longest_bonjour_name = 63;  // in bytes, as in any DNS label
// By default the model and the end of the MAC address.
std::string net_bonjour_name();
// The name is UTF-8; an empty one stands for the default. Returns -1 for an invalid one, which
// changes nothing, and otherwise the same as net_service_set_enabled().
int net_set_bonjour_name(std::string_view name);

// The community is "public" by default, and has 1 to 31 characters. Set it through its OID.
bool net_snmp_community_matches(std::string_view community);

// Restores all of the above.
void net_service_restore_defaults();

// `changed` is called after one of these, or OID_VENDOR_DEVICE_LOCATION, has changed. It runs in
// the setter's thread, perhaps with the OID lock held: post a message. Register during start-up.
void net_service_settings_watch(void (*changed)());

// Loads the settings, and registers their OIDs.
void net_service_settings_init();
