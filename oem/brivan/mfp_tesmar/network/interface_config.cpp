// interface_config.cpp: the default settings of the network interfaces.
#include <iterator>

#include "common/base/debug/dbg.h"
#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/interface/net_iface_perm_vars.h"
#include "common/network/log/net_log.h"

int net_iface_get_default_hostname(char *hostname, std::size_t size)
{
    net_mac_address mac;
    net_iface_get_phys_addr(mac.data(), mac.size());
    if (size > 0)
        dbg_snprintf(hostname, size, "Brivan-%02X%02X%02X", mac[3], mac[4], mac[5]);
    return NET_IFACE_OK;
}

int net_iface_instance_get_oem_config(unsigned iface_enum, net_iface_instance_oem_config_t *config)
{
    NET_LOG(LOG_DEBUG, "NET: ==>%s (iface_enum=%d)\n", __func__, iface_enum);
    if (iface_enum >= std::size(g_net_iface_names))
        return NET_IFACE_NOT_FOUND;
    *config = {.name = g_net_iface_names[iface_enum]};

    net_iface_perm_vars_t &defaults = config->defaults;
    defaults.domain_origin = NET_IFACE_ORIGIN_DHCPV4;
    defaults.ipv4_enabled = true;
    defaults.ipv4_config_options = NET_IFACE_IPV4_OPTION_DHCP | NET_IFACE_IPV4_OPTION_AUTOIP;
    defaults.ipv6_enabled = true;
    defaults.ipv6_config_options = NET_IFACE_IPV6_OPTION_DHCPV6;
    if (iface_enum == net_iface_access_point_slot) {
        defaults.ipv4_config_options = NET_IFACE_IPV4_OPTION_MANUAL;
        dhcpd_info_t network = dhcpd_var_get();
        defaults.ipv4_addr = network.serverAddress;
        defaults.ipv4_gateway = network.gateway;
        defaults.ipv4_subnet_mask = network.subnetMask;
    }
    return net_iface_get_default_hostname(defaults.hostname, sizeof defaults.hostname);
}
