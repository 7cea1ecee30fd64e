// ui_sys_network.h: the settings and addresses of the network interfaces, for the panel's screens.
//
// Addresses are texts. Where the interface has no such value, numbers are 0, IPv4 addresses
// "0.0.0.0" and other texts empty.
#pragma once

#include <cstdint>
#include <string>

#include "common/network/interface/net_iface_vars.h"

// As an `iface`, 0 and 1 stand for the main interface, all others for the printer's own Wi-Fi
// network.
constexpr std::uint8_t ui_sys_main_interface = 0;

// ui_sys_network.def lists the functions, such as bool ui_sys_net_get_ipv4_enabled(std::uint8_t
// iface).
#define GET_VALUE(name, type, source, words) type name(std::uint8_t iface);
#define SET_VALUE(name, type, target, words) void name(std::uint8_t iface, type value);
#define GET_TEXT(name, size, source, words) std::string name(std::uint8_t iface);
#define SET_TEXT(name, target, words) void name(std::uint8_t iface, const char *text);
#define GET_IPV4(name, source, words) std::string name(std::uint8_t iface);
#define SET_IPV4(name, target, words) void name(std::uint8_t iface, const char *address);
#include "common/panel/system_interface/ui_sys_network.def"

// `which`: 0 primary, 1 secondary.
std::string ui_sys_net_get_dns_server(std::uint8_t iface, unsigned which);
std::string ui_sys_net_get_dhcp_dns_server(std::uint8_t iface, unsigned which);
std::string ui_sys_net_get_manual_dns_server(std::uint8_t iface, unsigned which);
void ui_sys_net_set_manual_dns_server(std::uint8_t iface, unsigned which, const char *address);

// `dynamic` takes the manual address out of the methods that may be tried. Otherwise it is added,
// and the manual address, mask and gateway are cleared: set them afterwards.
void ui_sys_net_set_ipv4_method(std::uint8_t iface, bool dynamic);

std::string ui_sys_net_get_ipv6_link_local_addr(std::uint8_t iface);
std::string ui_sys_net_get_ipv6_preferred_addr(std::uint8_t iface);
std::string ui_sys_net_get_ipv6_next_preferred_addr(std::uint8_t iface);
// Describes the preferred address. Returns false without one.
bool ui_sys_net_get_ipv6_addr_info(std::uint8_t iface, net_iface_ipv6_addr_info *info);
std::string ui_sys_net_get_manual_ipv6_addr(std::uint8_t iface);
// Keeps the length of the prefix. Ignores a malformed address.
void ui_sys_net_set_manual_ipv6_addr(std::uint8_t iface, const char *address);

// Whether a cable is plugged in.
bool ui_sys_eth_link_state();
// Whether the printer's own network is up, so that phones and computers may join it.
bool ui_sys_uap_link_state();
// A net_iface_ipv4_state: see net_iface_get_last_ipv4_cfg_state().
std::uint8_t ui_sys_net_iface_state();

// Waits for the answer. Returns false without one.
bool ui_sys_net_resolve(const char *hostname, std::uint32_t *ipv4_addr);

// The settings of Ethernet, of the main interface, of SLP and of mDNS.
void ui_sys_net_restore_defaults();

// Has the screens draw the printer's address anew when it comes or goes.
void ui_sys_net_info_init();
