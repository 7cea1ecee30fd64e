// net_iface_cmd.cpp: the command "net".
#include <algorithm>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/network/dns/dns.h"
#include "common/network/interface/net_iface_ctxt.h"
#include "kits/tcpip/diagnostics.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::uint32_t ping_ticks = 10 * TX_TICKS_PER_SECOND;

void print_address(const char *format, int (*get)(const tm_interface *, std::uint32_t *),
                   const tm_interface *interface)
{
    std::uint32_t address = 0;
    get(interface, &address);
    cmd_printf(format, inet_addr_to_text(address).c_str());
}

void list_links()
{
    cmd_printf("Registered Links:\n\n");
    for (unsigned link = 1; link <= NET_MAX_INTERFACES; ++link) {
        net_mac_address mac;
        char name[net_link_name_size];
        if (net_link_get_name(link, name, sizeof name) != 0)
            continue;
        net_link_get_phys_addr(link, mac.data(), mac.size());
        cmd_printf("  %-8s: %s\n", name, mac_addr_to_text(mac).c_str());
    }
}

void list_dns_servers(unsigned index)
{
    std::uint32_t primary, secondary;
    net_iface_get_ipv4_dns_addr(index, 0, &primary);
    net_iface_get_ipv4_dns_addr(index, 1, &secondary);
    if (primary == 0)
        return;
    cmd_printf("      DNS Srvr(s): %s", inet_addr_to_text(primary).c_str());
    if (secondary != 0)
        cmd_printf(", %s", inet_addr_to_text(secondary).c_str());
    cmd_printf("\n");
}

void describe_interface(unsigned index, const char *name)
{
    const tm_interface *interface = tcpip_interface_by_index(index);
    bool is_loopback = std::string_view{name} == "LOOPBACK";
    cmd_printf("\n  (%d) %s:\n", index, name);
    if (!tcpip_interface_is_open(interface)) {
        cmd_printf("      This interface is not open/up\n");
        return;
    }
    if (!is_loopback)
        cmd_printf("      MAC Address: %s\n",
                   mac_addr_to_text(tcpip_interface_mac(interface)).c_str());
    print_address("      IP Address : %s\n", tfGetIpAddress, interface);
    print_address("      Subnet Mask: %s\n", tfGetNetMask, interface);
    if (!is_loopback) {
        print_address("      Gateway    : %s\n", tfGetDefaultGateway, interface);
        list_dns_servers(index);
    }
}

int show_info(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    if (argc == 1) {
        list_links();
        cmd_printf("\nRegistered Interfaces:\n");
    }
    for (unsigned index = 1; const char *name = tfIfIndexToName(index); ++index) {
        if (argc == 1 || std::string_view{name} == argv[1])
            describe_interface(index, name);
    }
    cmd_printf("\n");
    return CMD_OK;
}

void log_ping_reply(const tm_ping_statistics &times)
{
    NET_LOG(LOG_NOTICE, "NET: ping response: ");
    NET_LOG(LOG_NOTICE, "NET: ping last %d max %d min %d avg %d \n", times.last_ms, times.max_ms,
            times.min_ms, times.average_ms);
}

int ping(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    NET_LOG(LOG_NOTICE, "NET: pinging \"%s\"\n", argv[1]);
    dns_set_servers();
    int session = tfPingOpenStart(argv[1], log_ping_reply);
    if (session < 0) {
        cmd_printf("DBGNET: ping could not open socket : %s\n",
                   tcpip_strerror(tfGetSocketError(session)));
        return CMD_OK;
    }
    NET_LOG(LOG_NOTICE, "NET: ping sleeping for 10 seconds waiting for responses\n");
    cmd_sleep(ping_ticks);
    NET_LOG(LOG_NOTICE, "NET: closing ping socket\n");
    tfPingClose(session);
    return CMD_OK;
}

// "0" is short for "0.0.0.0".
bool is_address(const char *text)
{
    std::string_view word{text};
    return word == "0" || word == "0.0.0.0" || inet_addr_or_zero(text) != 0;
}

int configure(int argc, char **argv)
{
    if ((argc != 3 && argc != 4) || !std::all_of(argv + 1, argv + argc, is_address))
        return CMD_USAGE_ERROR;
    unsigned index = net_iface_main_index();
    std::uint32_t address = inet_addr_or_zero(argv[1]);
    std::uint32_t mask = inet_addr_or_zero(argv[2]);
    NET_LOG(LOG_INFO, "Net Config:ipv4_addr = 0x%X,ipv4_subnet_mask = 0x%X\n", address, mask);
    if ((address & mask) == 0) {
        net_iface_var_restore_defaults(index, NET_IFACE_VAR_IPV4_CONFIG_OPTIONS);
        return CMD_OK;
    }
    net_iface_set_var_ipv4_config_options(index, NET_IFACE_IPV4_OPTION_MANUAL);
    net_iface_set_var_ipv4_addr(index, address);
    net_iface_set_var_ipv4_subnet_mask(index, mask);
    net_iface_set_var_ipv4_gateway(index, argc == 4 ? inet_addr_or_zero(argv[3]) : 0);
    return CMD_OK;
}

int restore_defaults(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    for (unsigned slot = 0; slot < NET_MAX_INTERFACES; ++slot) {
        if (const net_iface_ctxt *iface = net_iface_get_by_enum(slot)) {
            cmd_printf("restoring defaults on %s\n", iface->name());
            net_iface_var_restore_defaults(iface->treck_idx, NET_IFACE_VAR_ALL);
        }
    }
    return CMD_OK;
}

int show_tables(int argc, char **)
{
    static constexpr struct {
        tm_table table;
        const char *title;
    } tables[] = {
        {tm_table::tcp, "\nTCP Socket Table:\n\n"},
        {tm_table::udp, "\nUDP Socket Table:\n\n"},
        {tm_table::arp, "\nARP Table:\n\n"},
        {tm_table::route, "\nRoute Table:\n\n"},
    };
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("\nCurrent number of sockets: %lu\n", tcpip_socket_count());
    cmd_printf("Max number of sockets: %lu\n", TM_MAX_SOCKETS);
    for (const auto &[table, title] : tables) {
        cmd_printf("%s%s\n", title, tcpip_table_heading(table));
        for (const std::string &line : tcpip_table_lines(table))
            cmd_printf("%s\n", line.c_str());
    }
    return CMD_OK;
}

int show_timers(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    net_timer_dump_cmd();
    return CMD_OK;
}

int show_ipv6(int argc, char **)
{
    // The line for an address, by its net_iface_ipv6_method.
    static constexpr const char *formats[] = {"ipv6 manual     = %s\n", "ipv6 link-local = %s\n",
                                              "ipv6 stateless  = %s\n", "ipv6 dhcpv6     = %s\n"};
    if (argc != 1)
        return CMD_USAGE_ERROR;
    unsigned index = net_iface_main_index();
    net_ipv6_addr address;
    net_iface_get_ipv6_link_local_addr(index, &address);
    if (address.is_zero()) {
        cmd_printf("ipv6 is down\n");
        return CMD_OK;
    }
    cmd_printf(formats[NET_IFACE_IPV6_CONFIGURED_LINKLOCAL],
               inet_addr_to_text(address.addr).c_str());

    net_iface_ipv6_handle handle;
    net_iface_get_ipv6_preferred_addr(index, &address, &handle);
    while (handle) {
        net_iface_ipv6_addr_info info;
        if (net_iface_get_ipv6_addr_info(index, &info, handle) == NET_IFACE_OK)
            cmd_printf(formats[info.config_method], inet_addr_to_text(address.addr).c_str());
        if (net_iface_get_ipv6_next_preferred_addr(index, &address, &handle, handle) !=
            NET_IFACE_OK) {
            cmd_printf("List is incomplete. Please retry the command.\n");
            break;
        }
    }
    return CMD_OK;
}

template <int version, int (*get)(unsigned, bool *), int (*set)(unsigned, bool)>
int switch_protocol(int argc, char **argv)
{
    if (argc < 2)
        return CMD_OK;
    std::uint32_t index;
    if (str_to_u32(argv[1], &index) != 0)
        return CMD_USAGE_ERROR;
    bool enabled;
    if (get(index, &enabled) != NET_IFACE_OK) {
        cmd_printf("There is no interface %d\n", index);
        return CMD_ERROR;
    }
    if (argc == 2) {
        cmd_printf("IPv%d %s on iface %d\n", version, enabled ? "enabled" : "disabled", index);
        return CMD_OK;
    }
    enabled = std::string_view{argv[2]} == "enable";
    cmd_printf("%s IPv%d on iface %d\n", enabled ? "Enabling" : "Disabling", version, index);
    set(index, enabled);
    return CMD_OK;
}

constexpr char config_notes[] =
    "The <default-gateway> param is optional (set to 0.0.0.0 if not specified). Use the 'dns' cmd "
    "to configure manual DNS servers.\nExamples: \n"
    "net config 192.168.0.100 255.255.255.0 192.168.0.1 -- set a manual IPv4 addr, subnet mask, "
    "and gateway addr and switch to manual IPv4 configuration.\n"
    "net config 0 0 -- switch back to default IPv4 configuration, e.g. DHCP).";

constexpr cmd_definition commands[] = {
    {"net", "Network related commands", nullptr, nullptr, nullptr},
    {"net info", "list device MAC, IP address, etc., optionally provide interface name",
     "[<iface name>]", nullptr, show_info, cmd_harmless},
    {"net ping", "attempt to ping specified IP address (x.x.x.x)", "x.x.x.x", nullptr, ping},
    {"net config", "configure manual IPv4 settings for the network interface",
     "<IP address> <subnet-mask> [<default-gateway>]", config_notes, configure},
    {"net defaults", "restore NVRAM blocks of all network interfaces to default values", "",
     nullptr, restore_defaults},
    {"net stat", "dump current sockets, their state, etc.", "", nullptr, show_tables, cmd_harmless},
    {"net timers", "dump state of current net_timers (note these are not Treck timers)", "",
     nullptr, show_timers, cmd_harmless},
    {"net v6info", "list IPv6 addrs, etc.", "v6info", nullptr, show_ipv6, cmd_harmless},
    {"net ipv6", "iface enable|disable", "net ipv6 iface enable|disable", nullptr,
     switch_protocol<6, net_iface_get_var_ipv6_enabled, net_iface_set_var_ipv6_enabled>},
    {"net ipv4", "iface enable|disable", "net ipv4 iface enable|disable", nullptr,
     switch_protocol<4, net_iface_get_var_ipv4_enabled, net_iface_set_var_ipv4_enabled>},
};

}  // namespace

void net_iface_debug_init()
{
    cmd_register_all(commands);
}
