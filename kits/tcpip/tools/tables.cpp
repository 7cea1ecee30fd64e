// tables.cpp: the stack's tables and counters, as records and as lines.
#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "kits/tcpip/diagnostics.h"
#include "kits/tcpip/sockets/socket_table.h"
#include "kits/tcpip/sockets/stream_socket.h"
#include "kits/tcpip/stack/interfaces.h"

namespace {

constexpr std::size_t longest_line = 160;

// lwIP numbers the states in MIB-II's order, but from 0, and with these two swapped.
tm_tcp_state state_of(const tcp_pcb &pcb)
{
    if (pcb.state == CLOSING)
        return tm_tcp_state::closing;
    return pcb.state == LAST_ACK ? tm_tcp_state::last_ack
                                 : static_cast<tm_tcp_state>(pcb.state + 1);
}

const char *name_of(tm_tcp_state state)
{
    // In the order of tm_tcp_state, which counts from 1.
    constexpr const char *names[] = {"CLOSED",      "LISTEN",     "SYN_SENT",   "SYN_RECEIVED",
                                     "ESTABLISHED", "FIN_WAIT_1", "FIN_WAIT_2", "CLOSE_WAIT",
                                     "LAST_ACK",    "CLOSING",    "TIME_WAIT"};
    return names[static_cast<int>(state) - 1];
}

[[gnu::format(printf, 1, 2)]] std::string line(const char *format, ...)
{
    char text[longest_line];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return text;
}

std::string text_of(const tm_sockaddr &end)
{
    std::string host = tcpip::is_wildcard(end) ? "*" : inet_addr_to_text(end);
    if (end.family == TM_AF_INET6)
        host = "[" + host + "]";
    return host + ":" + (end.port != 0 ? std::to_string(end.port) : "*");
}

std::string line_of(const tm_socket_entry &entry, const char *state)
{
    return line("%-6s %-28s %-28s %s",
                entry.socket < 0 ? "-" : std::to_string(entry.socket).c_str(),
                text_of(entry.local).c_str(), text_of(entry.remote).c_str(), state);
}

std::string line_of(const tm_arp_entry &entry)
{
    return line("%-16s %s  %s", inet_addr_to_text(entry.address).c_str(),
                mac_addr_to_text(entry.mac).c_str(), tfIfIndexToName(entry.interface));
}

std::string line_of(const tm_route_entry &entry)
{
    return line("%-16s %-16s %-16s %s", inet_addr_to_text(entry.network).c_str(),
                inet_addr_to_text(entry.mask).c_str(),
                entry.gateway != 0 ? inet_addr_to_text(entry.gateway).c_str() : "on link",
                tfIfIndexToName(entry.interface));
}

template <typename Entry, typename Format>
std::vector<std::string> lines_of(const std::vector<Entry> &table, Format format)
{
    std::vector<std::string> lines(table.size());
    std::ranges::transform(table, lines.begin(), format);
    return lines;
}

}  // namespace

std::vector<tm_socket_entry> tcpip_tcp_table()
{
    std::vector<tm_socket_entry> table;
    for (tcp_pcb_listen *pcb = tcp_listen_pcbs.listen_pcbs; pcb; pcb = pcb->next) {
        const auto &listener = *static_cast<tcpip::stream_socket *>(pcb->callback_arg);
        table.push_back({.socket = listener.number,
                         .local = listener.local,
                         .remote = {},
                         .state = tm_tcp_state::listen});
    }
    for (tcp_pcb *list : {tcp_active_pcbs, tcp_tw_pcbs}) {
        for (tcp_pcb *pcb = list; pcb; pcb = pcb->next) {
            const tcpip::socket *socket = tcpip::stream_socket::of(*pcb);
            table.push_back({.socket = socket ? socket->number : tcpip::no_number,
                             .local = tcpip::from_lwip(pcb->local_ip, pcb->local_port),
                             .remote = tcpip::from_lwip(pcb->remote_ip, pcb->remote_port),
                             .state = state_of(*pcb)});
        }
    }
    return table;
}

std::vector<tm_socket_entry> tcpip_udp_table()
{
    std::vector<tm_socket_entry> table;
    for (const tcpip::socket_ptr &socket : tcpip::all_sockets()) {
        if (socket && socket->type == TM_SOCK_DGRAM)
            table.push_back({.socket = socket->number,
                             .local = socket->local,
                             .remote = socket->remote.value_or(tm_sockaddr{})});
    }
    return table;
}

std::vector<tm_arp_entry> tcpip_arp_table()
{
    std::vector<tm_arp_entry> table;
    for (std::size_t index = 0; index < ARP_TABLE_SIZE; ++index) {
        ip4_addr_t *address;
        netif *lwip;
        eth_addr *mac;
        if (etharp_get_entry(index, &address, &lwip, &mac))
            table.push_back({.address = address->addr,
                             .mac = std::to_array(mac->addr),
                             .interface = netif_get_index(lwip)});
    }
    return table;
}

std::vector<tm_route_entry> tcpip_route_table()
{
    std::vector<tm_route_entry> table;
    for (const tm_interface &interface : tcpip::interfaces()) {
        std::uint32_t mask, own = tcpip::ipv4_address_of(interface);
        if (tfGetNetMask(&interface, &mask) != TM_ENOERROR)
            continue;
        unsigned index = tcpip_interface_index(&interface);
        table.push_back({.network = own & mask, .mask = mask, .gateway = 0, .interface = index});
        if (interface.has_link_local_route)
            table.push_back({.network = TM_LINK_LOCAL_NETWORK,
                             .mask = TM_LINK_LOCAL_MASK,
                             .gateway = 0,
                             .interface = index});
        // A gateway that is the printer itself means that all hosts are reached directly.
        if (std::uint32_t gateway = tcpip::gateway_of(interface); gateway != 0)
            table.push_back({.network = 0,
                             .mask = 0,
                             .gateway = gateway == own ? 0 : gateway,
                             .interface = index});
    }
    return table;
}

const char *tcpip_table_heading(tm_table table)
{
    switch (table) {
    case tm_table::tcp:
        return "Socket Local address                Remote address               State";
    case tm_table::udp:
        return "Socket Local address                Remote address";
    case tm_table::arp:
        return "Address          MAC address        Interface";
    default:
        return "Network          Mask             Gateway          Interface";
    }
}

std::vector<std::string> tcpip_table_lines(tm_table table)
{
    auto plain = [](const auto &entry) { return line_of(entry); };
    switch (table) {
    case tm_table::tcp:
        return lines_of(tcpip_tcp_table(),
                        [](const auto &entry) { return line_of(entry, name_of(entry.state)); });
    case tm_table::udp:
        return lines_of(tcpip_udp_table(), [](const auto &entry) { return line_of(entry, ""); });
    case tm_table::arp:
        return lines_of(tcpip_arp_table(), plain);
    default:
        return lines_of(tcpip_route_table(), plain);
    }
}

unsigned tcpip_socket_count()
{
    return TM_MAX_SOCKETS -
           static_cast<unsigned>(std::ranges::count(tcpip::all_sockets(), nullptr));
}

tm_interface_counters tcpip_interface_counters(const tm_interface *interface)
{
    return interface->port.counters;
}
