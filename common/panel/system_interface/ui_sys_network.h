// ui_sys_network.h: the settings and addresses of the network interfaces, for the panel's screens.
//
// `iface` 0 and 1 are the main interface, all others the printer's own Wi-Fi network. Addresses are
// texts. Values are 0 and texts empty where the interface has none.
#pragma once

#include <cstdint>
#include <string>

#include "common/network/interface/net_iface_vars.h"

// Such as bool ui_sys_net_get_ipv4_enabled(std::uint8_t iface).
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

// Obtain the address by itself, or use the manual one, which is cleared first.
void ui_sys_net_set_ipv4_method(std::uint8_t iface, bool dynamic);

std::string ui_sys_net_get_ipv6_link_local_addr(std::uint8_t iface);
std::string ui_sys_net_get_ipv6_preferred_addr(std::uint8_t iface);
std::string ui_sys_net_get_ipv6_next_preferred_addr(std::uint8_t iface);
// Describes the preferred address. Returns false without one.
bool ui_sys_net_get_ipv6_addr_info(std::uint8_t iface, net_iface_ipv6_addr_info *info);
std::string ui_sys_net_get_manual_ipv6_addr(std::uint8_t iface);
void ui_sys_net_set_manual_ipv6_addr(std::uint8_t iface, const char *address);

// A cable is plugged in; a phone or computer may join the printer's own network.
bool ui_sys_eth_link_state();
bool ui_sys_uap_link_state();
// A net_iface_ipv4_state: IPV4_CONFIGURED when there is an address.
std::uint8_t ui_sys_net_iface_state();

// Waits for the answer. Returns false without one.
bool ui_sys_net_resolve(const char *hostname, std::uint32_t *ipv4_addr);

void ui_sys_net_restore_defaults();

// Has the screens draw the printer's address anew when it comes or goes.
void ui_sys_net_info_init();
