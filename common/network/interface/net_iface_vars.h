// net_iface_vars.h: the stored settings of each interface. The values in use are in net_iface.h.
//
// Any thread may call. All calls take the interface's index and return NET_IFACE_OK,
// NET_IFACE_NOT_FOUND, or NET_IFACE_FAIL for an invalid value. A setter does nothing when the value
// is unchanged. Otherwise it saves the value and, unless noted, restarts the interface one second
// after the last change. IPv4 addresses are in network byte order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "common/network/interface/net_iface.h"

// --- names. No restart: a new host name is announced two seconds later.

int net_iface_get_var_hostname_origin(unsigned index, net_iface_origin *origin);
int net_iface_set_var_hostname_origin(unsigned index, net_iface_origin origin);
int net_iface_get_var_domain_origin(unsigned index, net_iface_origin *origin);
int net_iface_set_var_domain_origin(unsigned index, net_iface_origin origin);

// A name that is too long is cut.
int net_iface_get_var_hostname(unsigned index, char *hostname, std::size_t size);
int net_iface_set_var_hostname(unsigned index, const char *hostname);
int net_iface_get_var_domain(unsigned index, char *domain, std::size_t size);
int net_iface_set_var_domain(unsigned index, const char *domain);

// Valid: letters, digits, and '-' or '_' inside; in a domain also '.', except at the start. Empty
// names are valid.
bool net_iface_hostname_is_invalid(std::string_view hostname);
bool net_iface_domain_is_invalid(std::string_view domain);

// --- IPv4

int net_iface_get_var_ipv4_enabled(unsigned index, bool *enabled);
int net_iface_set_var_ipv4_enabled(unsigned index, bool enabled);

// Bits of the IPv4 options: the methods that may be tried, in this order. An interface that may use
// the manual one is static: no lease overwrites its values.
enum net_iface_ipv4_option : std::uint32_t {
    NET_IFACE_IPV4_OPTION_MANUAL = 0x1,
    NET_IFACE_IPV4_OPTION_DHCP = 0x2,
    NET_IFACE_IPV4_OPTION_BOOTP = 0x4,
    NET_IFACE_IPV4_OPTION_AUTOIP = 0x8,
};
constexpr std::uint32_t net_iface_all_ipv4_options =
    NET_IFACE_IPV4_OPTION_MANUAL | NET_IFACE_IPV4_OPTION_DHCP | NET_IFACE_IPV4_OPTION_BOOTP |
    NET_IFACE_IPV4_OPTION_AUTOIP;
int net_iface_get_var_ipv4_config_options(unsigned index, std::uint32_t *options);
// An interface that becomes static stores the address and the mask that it has, where none is
// stored.
int net_iface_set_var_ipv4_config_options(unsigned index, std::uint32_t options);

// The method that succeeded last. Each number is that of the method's option bit.
enum net_iface_ipv4_method : std::uint8_t {
    NET_IFACE_IPV4_CONFIGURED_MANUAL,
    NET_IFACE_IPV4_CONFIGURED_DHCP,
    NET_IFACE_IPV4_CONFIGURED_BOOTP,
    NET_IFACE_IPV4_CONFIGURED_AUTOIP,
};
int net_iface_get_ipv4_config_method(unsigned index, net_iface_ipv4_method *method);

// What a static interface uses. On any other, a lease overwrites them: the WINS and DNS servers
// only if it comes by DHCP and names some.
int net_iface_get_var_ipv4_addr(unsigned index, std::uint32_t *ipv4_addr);
int net_iface_set_var_ipv4_addr(unsigned index, std::uint32_t ipv4_addr);
int net_iface_get_var_ipv4_subnet_mask(unsigned index, std::uint32_t *mask);
int net_iface_set_var_ipv4_subnet_mask(unsigned index, std::uint32_t mask);
int net_iface_get_var_ipv4_gateway(unsigned index, std::uint32_t *ipv4_addr);
int net_iface_set_var_ipv4_gateway(unsigned index, std::uint32_t ipv4_addr);
// The stored WINS server, too: net_iface_get_var_ipv4_wins_addr() gives the one in use.
int net_iface_get_manual_ipv4_wins_addr(unsigned index, std::uint32_t *ipv4_addr);
int net_iface_set_var_ipv4_wins_addr(unsigned index, std::uint32_t ipv4_addr);
// `which`: 0 primary, 1 secondary, else NET_IFACE_OUT_OF_RANGE.
int net_iface_get_var_ipv4_dns_addr(unsigned index, unsigned which, std::uint32_t *ipv4_addr);
int net_iface_set_var_ipv4_dns_addr(unsigned index, unsigned which, std::uint32_t ipv4_addr);
// The link-local address that is tried first.
int net_iface_get_var_ipv4_autoip_addr(unsigned index, std::uint32_t *ipv4_addr);

// --- IPv6. The switch and the options restart IPv6 alone.

int net_iface_get_var_ipv6_enabled(unsigned index, bool *enabled);
int net_iface_set_var_ipv6_enabled(unsigned index, bool enabled);

// Bits of the IPv6 options. Link-local and advertised addresses come without any.
enum net_iface_ipv6_option : std::uint16_t {
    NET_IFACE_IPV6_OPTION_MANUAL = 0x1,
    NET_IFACE_IPV6_OPTION_DHCPV6 = 0x2,
};
int net_iface_get_var_ipv6_config_options(unsigned index, std::uint16_t *options);
int net_iface_set_var_ipv6_config_options(unsigned index, std::uint16_t options);

int net_iface_get_var_ipv6_addr(unsigned index, net_ipv6_addr *ipv6_addr);
int net_iface_set_var_ipv6_addr(unsigned index, const net_ipv6_addr &ipv6_addr);

// --- printing to TCP port 9100. No restart.

int net_iface_get_var_raw_io_enabled(unsigned index, bool *enabled);
int net_iface_set_var_raw_io_enabled(unsigned index, bool enabled);
// Sets the function that is called after the switch has changed, in the setter's thread. There is
// one, that of the raw I/O service.
void net_iface_set_raw_io_hook(void (*changed)(unsigned index));

// --- defaults

// One of the settings above, or all.
enum net_iface_var_id_t : std::uint8_t {
    NET_IFACE_VAR_HOSTNAME_ORIGIN,
    NET_IFACE_VAR_DOMAIN_ORIGIN,
    NET_IFACE_VAR_HOSTNAME,
    NET_IFACE_VAR_DOMAIN,
    NET_IFACE_VAR_IPV4_ENABLED,
    NET_IFACE_VAR_IPV4_CONFIG_OPTIONS,
    NET_IFACE_VAR_IPV4_CONFIG_METHOD,
    NET_IFACE_VAR_IPV4_ADDR,
    NET_IFACE_VAR_IPV4_SUBNET_MASK,
    NET_IFACE_VAR_IPV4_GATEWAY,
    NET_IFACE_VAR_IPV4_WINS_ADDR,
    NET_IFACE_VAR_IPV4_AUTOIP_ADDR,
    NET_IFACE_VAR_IPV4_DNS_PRIMARY,
    NET_IFACE_VAR_IPV4_DNS_SECONDARY,
    NET_IFACE_VAR_IPV6_ENABLED,
    NET_IFACE_VAR_IPV6_CONFIG_OPTIONS,
    NET_IFACE_VAR_IPV6_ADDR,
    NET_IFACE_VAR_RAW_IO_ENABLED,
    NET_IFACE_VAR_ALL = 19,  // 18 stands for none
};
// Restarts the interface even if nothing has changed.
int net_iface_var_restore_defaults(unsigned index, net_iface_var_id_t selector);

// Cancels the pending restart, and the announcement of a new host name. For a caller that has
// undone its changes.
void net_iface_timer_cancel(unsigned index);
