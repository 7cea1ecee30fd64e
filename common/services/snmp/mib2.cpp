// mib2.cpp: MIB-II (RFC 1213), as far as the stack counts it. The numbers of objects, tables and
// columns are the RFC's.
#include <bit>

#include "common/network/interface/net_iface.h"
#include "common/network/sockets/host_identity.h"
#include "common/services/snmp/mib.h"
#include "common/settings/oid/oid_names.h"
#include "kits/tcpip/diagnostics.h"

namespace {

// The only row of ifTable. The address, route and ARP tables refer to the interface by this number
// and not by the stack's own, so it must stay the index that read_interfaces() gives the row.
constexpr std::uint32_t if_index = 1;

// A group's read function gets only the writer, so mib2_groups() leaves the number here for
// read_system(). There is one for the whole program: the last call decides.
std::uint32_t enterprise_number;

tm_interface_counters counters()
{
    return tcpip_interface_counters(tcpip_interface_by_index(net_iface_main_index()));
}

snmp_oid index_of(std::uint32_t ipv4)
{
    auto bytes = std::bit_cast<std::array<std::uint8_t, 4>>(ipv4);
    return {bytes.begin(), bytes.end()};
}

// Five numbers, the address and then the port, such as 192.168.1.20.9100.
snmp_oid index_of(const tm_sockaddr &end)
{
    return index_of(end.ipv4) + snmp_oid{end.port};
}

// The raw bytes, not hexadecimal digits. Zero bytes are kept, since the string is made from a
// range.
std::string mac_text(const tm_mac_addr &mac)
{
    return {mac.begin(), mac.end()};
}

void read_system(mib_writer &out)
{
    // RFC 1213 adds 2 to the power of (layer - 1) for each layer served: layer 4 gives 8 and layer
    // 7 gives 64, together 72.
    constexpr int end_to_end_and_applications = 72;
    out.scalars({}, {{1, oid_text(OID_SM_MAKE_AND_MODEL) + ", firmware " +
                             oid_text(OID_PLATFORM_FW_VERSION)},
                     {2, mib_object_id({1, 3, 6, 1, 4, 1, enterprise_number, 1})},
                     {3, mib_ticks(mib_up_time())},
                     {4, oid_text(OID_PRINT_CONTACT_INFO)},
                     {5, current_host_identity().name},
                     {6, oid_text(OID_VENDOR_DEVICE_LOCATION)},
                     {7, end_to_end_and_applications}});
}

void read_interfaces(mib_writer &out)
{
    constexpr int interface_count = 1, ethernet = 6, mtu = 1500, up = 1, down = 2;
    constexpr std::uint32_t bits_per_second = 100'000'000;
    host_identity self = current_host_identity();
    // One reading serves the whole row, so its counts belong together.
    auto [in, sent] = counters();
    out.scalars({}, {{1, interface_count}});
    // ifTable
    out.row({2, 1}, {if_index},
            {{1, if_index},
             {2, "Ethernet"},
             {3, ethernet},
             {4, mtu},
             {5, mib_gauge(bits_per_second)},
             {6, mac_text(self.mac)},
             {7, up},
             {8, net_iface_is_link_up(self.interface) ? up : down},
             {10, mib_counter(in.octets)},
             {11, mib_counter(in.unicasts)},
             {12, mib_counter(in.non_unicasts)},
             {13, mib_counter(in.discards)},
             {14, mib_counter(in.errors)},
             {16, mib_counter(sent.octets)},
             {17, mib_counter(sent.unicasts)},
             {18, mib_counter(sent.non_unicasts)},
             {19, mib_counter(sent.discards)},
             {20, mib_counter(sent.errors)}});
}

void read_ip(mib_writer &out)
{
    constexpr int not_forwarding = 2, broadcast_has_ones = 1, direct = 3, indirect = 4, dynamic = 3;
    host_identity self = current_host_identity();
    out.scalars({}, {{1, not_forwarding},
                     {3, mib_counter(counters().in.ip)},
                     {10, mib_counter(counters().out.ip)}});
    // ipAddrTable
    if (self.ipv4 != 0)
        out.row({20, 1}, index_of(self.ipv4),
                {{1, mib_address(self.ipv4)},
                 {2, if_index},
                 {3, mib_address(self.ipv4_mask)},
                 {4, broadcast_has_ones}});
    // ipRouteTable
    for (const tm_route_entry &route : tcpip_route_table()) {
        // Other interfaces have no row in ifTable, so their routes are left out. A gateway of 0
        // marks a direct route.
        if (route.interface == self.interface)
            out.row({21, 1}, index_of(route.network),
                    {{1, mib_address(route.network)},
                     {2, if_index},
                     {7, mib_address(route.gateway)},
                     {8, route.gateway ? indirect : direct},
                     {11, mib_address(route.mask)}});
    }
    // ipNetToMediaTable
    for (const tm_arp_entry &neighbour : tcpip_arp_table()) {
        if (neighbour.interface == self.interface)
            out.row({22, 1}, snmp_oid{if_index} + index_of(neighbour.address),
                    {{1, if_index},
                     {2, mac_text(neighbour.mac)},
                     {3, mib_address(neighbour.address)},
                     {4, dynamic}});
    }
}

void read_icmp(mib_writer &out)
{
    out.scalars({}, {{1, mib_counter(counters().in.icmp)}, {14, mib_counter(counters().out.icmp)}});
}

// Connections over IPv6 aren't in the table, which has no room for their addresses.
void read_tcp(mib_writer &out)
{
    std::uint32_t established = 0;
    for (const tm_socket_entry &each : tcpip_tcp_table()) {
        // RFC 1213 counts close_wait as established too: the remote end has closed, but this end
        // hasn't yet. Connections over IPv6 are counted here although they get no row.
        if (each.state == tm_tcp_state::established || each.state == tm_tcp_state::close_wait)
            ++established;
        // A listener has no peer yet, so it is let through whatever the family of its remote end.
        // The index has ten numbers: local address and port, then remote address and port.
        if (each.state == tm_tcp_state::listen || each.remote.family == TM_AF_INET)
            out.row({13, 1}, index_of(each.local) + index_of(each.remote),
                    {{1, static_cast<int>(each.state)},
                     {2, mib_address(each.local.ipv4)},
                     {3, each.local.port},
                     {4, mib_address(each.remote.ipv4)},
                     {5, each.remote.port}});
    }
    // Written after the loop, as it needs the finished count. The map sorts by name, so the order
    // of writing doesn't matter to a walk.
    out.scalars({}, {{9, mib_gauge(established)},
                     {10, mib_counter(counters().in.tcp)},
                     {11, mib_counter(counters().out.tcp)}});
}

void read_udp(mib_writer &out)
{
    out.scalars({}, {{1, mib_counter(counters().in.udp)}, {4, mib_counter(counters().out.udp)}});
    for (const tm_socket_entry &each : tcpip_udp_table())
        out.row({5, 1}, index_of(each.local),
                {{1, mib_address(each.local.ipv4)}, {2, each.local.port}});
}

}  // namespace

std::vector<mib_group> mib2_groups(std::uint32_t enterprise)
{
    // Must be set before a view reads the system group, because read_system() puts it into the
    // object id.
    enterprise_number = enterprise;
    // The roots ascend, as mib_view::get_next() needs. Group 3 has no objects here, so a walk goes
    // from the end of group 2 straight to group 4.
    auto root = [](std::uint32_t group) { return snmp_oid{1, 3, 6, 1, 2, 1, group}; };
    return {{root(1), read_system}, {root(2), read_interfaces}, {root(4), read_ip},
            {root(5), read_icmp},   {root(6), read_tcp},        {root(7), read_udp}};
}
