// dhcpd_config.cpp: the addresses in the printer's own Wi-Fi network, as a new printer has them.
#include "common/base/text/str.h"
#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/interface/net_iface.h"
#include "kits/tcpip/address.h"

dhcpd_info_t net_dhcpd_oem_get_config()
{
    // The printer is the router of its own network. ../romfiles/reports/wizard_page.cpp prints this
    // address.
    constexpr std::uint32_t server = tm_ipv4(192, 168, 223, 1);

    dhcpd_info_t config{};
    config.serverAddress = config.gateway = config.dnsServer[0] = server;
    config.subnetMask = tm_ipv4(255, 255, 255, 0);
    config.numDNSServers = 1;
    config.startAddress = dhcpd_address_beside(server, 100);
    config.numAddresses = 100;
    config.leaseTimeSecs = 1800;
    config.enable = true;
    str_copy(config.domainName, sizeof config.domainName, "printer.home.arpa");
    str_copy(config.iface, sizeof config.iface, g_net_iface_names[net_iface_access_point_slot]);
    return config;
}
