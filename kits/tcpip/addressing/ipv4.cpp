// ipv4.cpp: the calls of ipv4.h.
#include "kits/tcpip/ipv4.h"

#include "kits/tcpip/stack/interfaces.h"

using tcpip::dhcp_client;
using tcpip::ipv4_address_of;
using tcpip::settle_on_return;

namespace {

constexpr std::size_t longest_option = 255;

int read_configured(const tm_interface *interface, const ip_addr_t &value, std::uint32_t *result)
{
    *result = ip_addr_get_ip4_u32(&value);
    return ipv4_address_of(*interface) != 0 ? TM_ENOERROR : TM_ENETDOWN;
}

void set_gateway(tm_interface *interface, std::uint32_t gateway)
{
    ip4_addr_t address{gateway};
    netif_set_gw(&interface->lwip, &address);
    tcpip::choose_default_interface();
}

int start_client(tm_interface *interface, dhcp_client::protocol protocol, tm_boot_callback callback)
{
    settle_on_return settle;
    return interface->dhcp.start(protocol, callback);
}

int stop_client(tm_interface *interface, dhcp_client::protocol protocol)
{
    settle_on_return settle;
    if (interface->dhcp.speaks(protocol))
        interface->dhcp.release();
    return TM_ENOERROR;
}

}  // namespace

// --- address and routes

int tfFinishOpenInterface(tm_interface *interface, std::uint32_t address, std::uint32_t mask)
{
    if (!tcpip_interface_is_open(interface))
        return TM_ENETDOWN;
    if (!tm_is_host_address(address))
        return TM_EADDRNOTAVAIL;
    settle_on_return settle;
    if (interface->removed_address != address)
        tcpip::abort_waiting_connections(*interface);
    ip4_addr_t own{address}, netmask{mask};
    netif_set_addr(&interface->lwip, &own, &netmask, nullptr);
    tcpip::choose_default_interface();
    return TM_ENOERROR;
}

int tfUnConfigInterface(tm_interface *interface)
{
    if (ipv4_address_of(*interface) == 0)
        return TM_ENOENT;
    settle_on_return settle;
    interface->removed_address = ipv4_address_of(*interface);
    // Clears the address first, because netif_set_addr() aborts the connections of one that it
    // changes.
    ip4_addr_set_zero(ip_2_ip4(&interface->lwip.ip_addr));
    netif_set_addr(&interface->lwip, nullptr, nullptr, nullptr);
    etharp_cleanup_netif(&interface->lwip);
    interface->has_link_local_route = false;
    tcpip::choose_default_interface();
    return TM_ENOERROR;
}

int tfGetIpAddress(const tm_interface *interface, std::uint32_t *address)
{
    return read_configured(interface, interface->lwip.ip_addr, address);
}

int tfGetNetMask(const tm_interface *interface, std::uint32_t *mask)
{
    return read_configured(interface, interface->lwip.netmask, mask);
}

int tfSetMcastInterface(tm_interface *interface)
{
    tcpip::default_multicast_interface(TM_AF_INET) = interface;
    return TM_ENOERROR;
}

int tfAddDefaultGateway(tm_interface *interface, std::uint32_t gateway)
{
    if (ipv4_address_of(*interface) == 0)
        return TM_ENETDOWN;
    if (tcpip::gateway_of(*interface) != 0)
        return TM_EROUTEEXISTS;
    set_gateway(interface, gateway);
    return TM_ENOERROR;
}

int tfGetDefaultGateway(const tm_interface *interface, std::uint32_t *gateway)
{
    *gateway = tcpip::gateway_of(*interface);
    return *gateway != 0 ? TM_ENOERROR : TM_ENOENT;
}

int tfDelDefaultGateway(tm_interface *interface)
{
    if (tcpip::gateway_of(*interface) == 0)
        return TM_ENOENT;
    set_gateway(interface, 0);
    return TM_ENOERROR;
}

// lwIP takes link-local addresses to be on the link anyway.
int tfAddStaticRoute(tm_interface *interface, std::uint32_t network, std::uint32_t mask)
{
    if (network != TM_LINK_LOCAL_NETWORK || mask != TM_LINK_LOCAL_MASK)
        return TM_EOPNOTSUPP;
    interface->has_link_local_route = true;
    return TM_ENOERROR;
}

// lwIP can only forget all entries of an interface.
int tfDelArpEntryByIpAddr(std::uint32_t address)
{
    for (tm_interface &interface : tcpip::interfaces()) {
        if (tcpip::is_in_arp_cache(interface, address)) {
            etharp_cleanup_netif(&interface.lwip);
            return TM_ENOERROR;
        }
    }
    return TM_ENOENT;
}

// --- conflict detection

int tfUseCollisionDetection(tm_interface *interface, std::uint32_t address,
                            tm_collision_callback callback)
{
    return interface->conflicts.watch(address, callback);
}

int tfCancelCollisionDetection(tm_interface *interface, std::uint32_t address)
{
    return interface->conflicts.cancel(address);
}

int tfUserStartArpSend(tm_interface *interface, std::uint32_t address, unsigned count,
                       std::uint32_t interval_ms, std::uint32_t total_ms)
{
    settle_on_return settle;
    return interface->conflicts.start_probes(address, count, interval_ms, total_ms);
}

std::uint32_t tfAutoIPPickIpAddress()
{
    auto pick = [] { return static_cast<std::uint8_t>(1 + tcpip::random_word() % 254); };
    std::uint8_t third = pick();
    std::uint8_t fourth = pick();
    return TM_LINK_LOCAL_NETWORK | tm_ipv4(0, 0, third, fourth);
}

// --- DHCP and BOOTP

int tfInterfaceSetOptions(tm_interface *interface, tm_interface_option option, unsigned value)
{
    if (value == 0)
        return TM_EINVAL;
    if (option == TM_DEV_OPTIONS_BOOT_RETRIES)
        interface->dhcp.settings.most_sends = value;
    else
        interface->dhcp.settings.first_wait_s = value;
    return TM_ENOERROR;
}

int tfDhcpConfSet(tm_interface *interface, std::uint32_t requested_address)
{
    interface->dhcp.settings.requested_address = requested_address;
    return TM_ENOERROR;
}

int tfUserSetFqdn(tm_interface *interface, std::string_view name)
{
    interface->fqdn = name;
    return TM_ENOERROR;
}

int tfDhcpConfSetOption(tm_interface *interface, std::uint8_t code,
                        std::span<const std::uint8_t> value)
{
    if (value.size() > longest_option)
        return TM_EMSGSIZE;
    interface->dhcp.settings.options[code].assign(value.begin(), value.end());
    return TM_ENOERROR;
}

int tfDhcpUserStart(tm_interface *interface, tm_boot_callback callback)
{
    return start_client(interface, dhcp_client::protocol::dhcp, callback);
}

int tfBootpUserStart(tm_interface *interface, tm_boot_callback callback)
{
    return start_client(interface, dhcp_client::protocol::bootp, callback);
}

int tfDhcpUserStop(tm_interface *interface)
{
    return stop_client(interface, dhcp_client::protocol::dhcp);
}

int tfBootpUserStop(tm_interface *interface)
{
    return stop_client(interface, dhcp_client::protocol::bootp);
}

std::optional<tm_boot_entry> tfDhcpUserGetBootEntry(const tm_interface *interface)
{
    return interface->dhcp.lease(dhcp_client::protocol::dhcp);
}

std::optional<tm_boot_entry> tfBootpUserGetBootEntry(const tm_interface *interface)
{
    return interface->dhcp.lease(dhcp_client::protocol::bootp);
}
