// interfaces.h: an interface's record, and the list of them.
#pragma once

#include <list>
#include <string>

#include "kits/tcpip/addressing/conflict_watch.h"
#include "kits/tcpip/addressing/dhcp6_client.h"
#include "kits/tcpip/addressing/dhcp_client.h"
#include "kits/tcpip/addressing/ipv6_addresses.h"
#include "kits/tcpip/ethernet/port.h"
#include "kits/tcpip/stack/lwip.h"

struct tm_interface {
    netif lwip{};  // its `state` points back to this record
    std::string name;
    std::uintptr_t word = 0;            // the user's: see tcpip_set_interface_word()
    std::string fqdn;                   // the name for the DHCP clients to send; may be empty
    std::uint32_t removed_address = 0;  // its connections are kept in case it comes back
    bool has_link_local_route = false;  // for the route table only
    bool has_ipv6_default_route = false;

    // These stay idle on LOOPBACK.
    tcpip::port port{*this};
    tcpip::conflict_watch conflicts{*this};
    tcpip::dhcp_client dhcp{*this};
    tcpip::ipv6_addresses ipv6{*this};
    tcpip::dhcp6_client dhcp6{*this};
};

namespace tcpip {

constexpr unsigned loopback_index = 1;

// In the order of their indexes.
std::list<tm_interface> &interfaces();
void add_loopback_interface();
// Adds the record, and has `set_up` fill in its netif.
tm_interface &add_interface(const char *name, netif_init_fn set_up);

inline tm_interface &interface_of(const netif *lwip)
{
    return *static_cast<tm_interface *>(lwip->state);
}

// These two give 0 when the interface has none.
inline std::uint32_t ipv4_address_of(const tm_interface &interface)
{
    return netif_ip4_addr(&interface.lwip)->addr;
}

inline std::uint32_t gateway_of(const tm_interface &interface)
{
    return netif_ip4_gw(&interface.lwip)->addr;
}

// The interface that reaches a unicast or broadcast address, or null. With a `device`, only that
// one is considered.
tm_interface *route_to(const tm_sockaddr &destination, tm_interface *device = nullptr);
// Picks the interface for destinations that lie on no link. Call it when routes have changed.
void choose_default_interface();

// Ends the connections that wait for the interface's removed address.
void abort_waiting_connections(tm_interface &interface);

// The interface that has this address, or null.
tm_interface *owner_of(const ip_addr_t &address);

// Where multicasts go when a socket names no interface; may be null.
tm_interface *&default_multicast_interface(int family);

}  // namespace tcpip
