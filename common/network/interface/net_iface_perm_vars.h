// net_iface_perm_vars.h: an interface's settings as they are stored, and their defaults.
#pragma once

#include "common/network/interface/net_iface_vars.h"

// The blocks "NET0", "NET1" ... hold exactly these bytes. Switches are 0 or 1, and the numbers in
// the names of the padding are offsets.
struct net_iface_perm_vars_t {
    net_iface_origin hostname_origin = NET_IFACE_ORIGIN_DEFAULT;
    net_iface_origin domain_origin = NET_IFACE_ORIGIN_DEFAULT;
    char hostname[NET_IFACE_HOSTNAME_SIZE] = {};
    char domain[NET_IFACE_DOMAINNAME_SIZE] = {};
    std::uint8_t ipv4_enabled = 0;
    std::uint8_t padding_83 = 0;
    std::uint32_t ipv4_config_options = 0;  // bits of net_iface_ipv4_option
    // The method that succeeded last.
    net_iface_ipv4_method ipv4_config_method = NET_IFACE_IPV4_CONFIGURED_DHCP;
    std::uint8_t padding_89[3] = {};
    std::uint32_t ipv4_addr = 0;
    std::uint32_t ipv4_subnet_mask = 0;
    std::uint32_t ipv4_gateway = 0;
    std::uint32_t ipv4_wins_addr = 0;
    std::uint32_t ipv4_autoip_addr = 0;
    std::uint32_t ipv4_dns_primary = 0;
    std::uint32_t ipv4_dns_secondary = 0;
    std::uint8_t ipv6_enabled = 0;
    std::uint8_t padding_121 = 0;
    std::uint16_t ipv6_config_options = 0;  // bits of net_iface_ipv6_option
    net_ipv6_addr ipv6_addr;
    std::uint8_t raw_io_enabled = 1;  // printing to TCP port 9100
    std::uint8_t padding_145[3] = {};

    bool is_static() const { return ipv4_config_options & NET_IFACE_IPV4_OPTION_MANUAL; }
};
static_assert(sizeof(net_iface_perm_vars_t) == 148);

struct net_iface_instance_oem_config_t {
    const char *name = nullptr;  // the interface's name in the stack
    net_iface_perm_vars_t defaults;
};
// The product defines this. NET_IFACE_NOT_FOUND for a slot that it doesn't use.
int net_iface_instance_get_oem_config(unsigned iface_enum, net_iface_instance_oem_config_t *config);
