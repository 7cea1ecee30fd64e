// dns_cmd.cpp: the command "dns".
#include "common/base/shell/cmd.h"
#include "common/base/text/printable.h"
#include "common/network/dns/dns.h"
#include "common/network/dns/dns_message.h"
#include "common/network/interface/net_iface.h"
#include "common/network/interface/net_iface_vars.h"
#include "kits/tcpip/address.h"

namespace {

// 0 unless the command has one argument, a dotted address.
std::uint32_t address_argument(int argc, char **argv)
{
    return argc == 2 ? inet_addr_or_zero(argv[1]) : 0;
}

int get_host_by_name(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    cmd_printf("dns: Resolving hostname %s\n", argv[1]);
    std::uint32_t address;
    if (dns_resolve_hostname(argv[1], &address) != 0) {
        cmd_printf("dns: Unable to resolve hostname %s\n", argv[1]);
        return CMD_ERROR;
    }
    cmd_printf("dns: IP address is: %s\n", inet_addr_to_text(address).c_str());
    return CMD_OK;
}

int get_host_by_address(int argc, char **argv)
{
    std::uint32_t address = address_argument(argc, argv);
    if (address == 0)
        return CMD_USAGE_ERROR;
    cmd_printf("dns: Resolving IP address: %s\n", argv[1]);
    char name[dns_longest_name];
    if (dns_resolve_address(address, name, sizeof name) != 0)
        cmd_printf("dns: Unable to resolve IP address: %s\n", argv[1]);
    else
        cmd_printf("dns: Host name is: %s\n", str_printable(name).c_str());
    return CMD_OK;
}

int show_servers(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    unsigned index = net_iface_main_index();
    std::uint32_t options, server;
    if (int net_rcode = net_iface_get_var_ipv4_config_options(index, &options)) {
        cmd_printf("error getting DNS server config method (net_rcode=%d)\n", net_rcode);
        return CMD_ERROR;
    }
    cmd_printf("DNS server config method: %s\n",
               options & NET_IFACE_IPV4_OPTION_MANUAL ? "manual" : "DHCPv4");
    cmd_printf("DNS servers:\n");
    for (unsigned which = 0; net_iface_get_ipv4_dns_addr(index, which, &server) == NET_IFACE_OK;
         ++which)
        cmd_printf("[%d] %s\n", which, inet_addr_to_text(server).c_str());
    return CMD_OK;
}

// If so, the next lease overwrites a server that was set by hand.
bool are_servers_leased(unsigned index)
{
    net_iface_origin origin;
    net_iface_get_ipv4_dns_origin(index, &origin);
    return origin != NET_IFACE_ORIGIN_MANUAL;
}

int set_server(int argc, char **argv)
{
    std::uint32_t address = address_argument(argc, argv);
    if (address == 0)
        return CMD_USAGE_ERROR;
    unsigned index = net_iface_main_index();
    if (are_servers_leased(index)) {
        cmd_printf("dns: DHCP names the DNS servers. Set a static address first: net config\n");
        return CMD_ERROR;
    }
    int result = net_iface_set_var_ipv4_dns_addr(index, 0, address);
    return result == NET_IFACE_OK ? CMD_OK : CMD_ERROR;
}

constexpr cmd_definition commands[] = {
    {"dns", nullptr, nullptr, nullptr, nullptr, cmd_harmless},
    {"dns ghbn", "Get the IPv4 Address for a hostname", "dns ghbn [hostname]",
     "Example: dns ghbn www.example.com", get_host_by_name},
    {"dns ghba", "Get the hostname for an IPv4 address", "dns ghba [ipv4 address]",
     "Example: dns ghba 192.0.2.7", get_host_by_address},
    {"dns info", "Get the DNS info including servers that are currently being used", "dns info", "",
     show_servers, cmd_harmless},
    {"dns set", "Set the manual DNS server address", "[dns server ipv4 addr]",
     "Example: dns set 192.0.2.53", set_server},
};

}  // namespace

void dns_cmd_register()
{
    cmd_register_all(commands);
}
