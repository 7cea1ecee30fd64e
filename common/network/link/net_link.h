// net_link.h: the links that interfaces send their frames over, as the rest of the printer sees
// them. Link drivers and the interface manager use net_link_driver.h and net_link_logical.h.
//
// A link's index counts from 1, in the order of the product's configuration; 0 means none.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

constexpr unsigned NET_MAX_INTERFACES = 5;

using net_mac_address = std::array<std::uint8_t, 6>;

inline constexpr char net_link_name_ethernet[] = "ethernet";
inline constexpr char net_link_name_wlan[] = "WLAN";
inline constexpr char net_link_name_uap[] = "uap";  // the printer's own access point

constexpr int NET_LINK_NOT_FOUND = -11;

// These return 0 or NET_LINK_NOT_FOUND, and clear their output first.
constexpr std::size_t net_link_name_size = 16;  // of a buffer that takes every name
int net_link_get_name(unsigned link_index, char *name, std::size_t size);
// The first `count` bytes of the MAC address. They stay 0 while the driver has none.
int net_link_get_phys_addr(unsigned link_index, std::uint8_t *phys_addr, std::size_t count);

// 0 for Ethernet, 1 for the Wi-Fi station, else -1.
int net_link_name_to_enum(const char *name);

// Whether the link is up, as its driver last reported, before any debouncing.
bool net_link_get_ethernet_state();
bool net_link_get_wlan_state();
bool net_link_get_uap_state();
// Whether a cable, an access point or a Wi-Fi client is connected.
bool net_link_is_connected();

// --- which links this machine has. The product defines these. The getters return 0.

// Call it before net_iface_init(). With `ethernet` it also connects the lamps of the network
// socket.
void net_link_config_set_enabled(bool ethernet, bool wlan);
int net_link_config_get_eth_enabled(bool *enabled);
int net_link_config_get_wlan_enabled(bool *enabled);
// Whether the access point answers every DNS query with its own address.
int net_link_config_get_portal_enabled(bool *enabled);
// Off at the start. Nothing switches it on yet but tests.
void net_link_config_set_portal_enabled(bool enabled);
