/*
 * Keeps the interfaces' records and answers which of them reaches a destination, owns an address
 * or serves as lwIP's default. Each record holds its lwIP netif, and the netif's `state` leads
 * back to the record, so an answer from lwIP's routing turns into a record through interface_of().
 * Records are only appended, and lwIP's own list is kept in the same order, so an interface's
 * index is its place in the list, counted from 1. The loopback interface must therefore be added
 * first. After a change of addresses or routes, choose_default_interface() has to run again.
 */
#include "kits/tcpip/stack/interfaces.h"

#include <algorithm>
#include <utility>

namespace {

// A std::list never moves its elements, which matters because lwIP links the netifs inside them
// and callers hold pointers to them.
struct {
    std::list<tm_interface> all;
    tm_interface *ipv4_multicast = nullptr;
    tm_interface *ipv6_multicast = nullptr;
} list;

// lwIP puts a new netif first, and takes the first one that has a route. Here the oldest wins.
void move_first_netif_to_end()
{
    // With A and B present and C just added, C-A-B becomes A-B-C. If C is alone, the list is empty
    // for a moment and `end` stays at its head.
    netif *newest = std::exchange(netif_list, netif_list->next);
    netif **end = &netif_list;
    while (*end)
        end = &(*end)->next;
    // Its `next` still names the former head, which would close the list into a ring.
    newest->next = nullptr;
    *end = newest;
}

// netif_loop_output() queues a copy of the packet, which comes in again when settle() runs, not
// within the sender's call.
err_t set_up_loopback(netif *lwip)
{
    lwip->output = [](netif *self, pbuf *packet, const ip4_addr_t *) {
        return netif_loop_output(self, packet);
    };
    lwip->output_ip6 = [](netif *self, pbuf *packet, const ip6_addr_t *) {
        return netif_loop_output(self, packet);
    };
    lwip->mtu = lwip->mtu6 = 0xFFFF;
    lwip->flags = NETIF_FLAG_LINK_UP | NETIF_FLAG_IGMP;
    return ERR_OK;
}

bool reaches_ipv4(const tm_interface &interface, std::uint32_t destination)
{
    const netif *lwip = &interface.lwip;
    ip4_addr_t to{destination};
    return tcpip::ipv4_address_of(interface) != 0 &&
           (tcpip::gateway_of(interface) != 0 || ip4_addr_islinklocal(&to) ||
            destination == TM_INADDR_BROADCAST ||
            ip4_addr_netcmp(&to, netif_ip4_addr(lwip), netif_ip4_netmask(lwip)));
}

// With its own address as gateway, an interface reaches no other network.
bool has_router(const tm_interface &interface)
{
    std::uint32_t gateway = tcpip::gateway_of(interface);
    return gateway != 0 && gateway != tcpip::ipv4_address_of(interface);
}

// lwIP has one default interface for both protocols: the one with the highest rank.
enum default_rank { unfit, with_ipv6_route, with_ipv4_address, with_ipv4_router };

// Tests the highest rank first, so an interface with both an IPv4 router and an IPv6 route counts
// by its router. The loopback interface has an IPv4 address and must be ruled out before that.
default_rank rank_as_default(const tm_interface &interface)
{
    if (tcpip_interface_index(&interface) == tcpip::loopback_index)
        return unfit;
    if (has_router(interface))
        return with_ipv4_router;
    if (tcpip::ipv4_address_of(interface) != 0)
        return with_ipv4_address;
    return interface.has_ipv6_default_route ? with_ipv6_route : unfit;
}

}  // namespace

namespace tcpip {

std::list<tm_interface> &interfaces()
{
    return list.all;
}

// The record gets its final place before lwIP sees the netif, because lwIP keeps the pointer.
// `set_up` must return ERR_OK, or the netif is not at the head of lwIP's list for the move.
tm_interface &add_interface(const char *name, netif_init_fn set_up)
{
    tm_interface &added = list.all.emplace_back();
    added.name = name;
    netif_add_noaddr(&added.lwip, &added, set_up, netif_input);
    move_first_netif_to_end();
    return added;
}

void add_loopback_interface()
{
    netif &lwip = add_interface("LOOPBACK", set_up_loopback).lwip;
    ip4_addr_t address{TM_INADDR_LOOPBACK}, mask{tm_ipv4(255, 0, 0, 0)};
    // The null gateway is stored as 0, so reaches_ipv4() does not let this interface reach other
    // networks.
    netif_set_addr(&lwip, &address, &mask, nullptr);
    lwip.ip6_addr[0] = to_lwip({.family = TM_AF_INET6, .ipv6 = TM_IN6ADDR_LOOPBACK});
    // Preferred from the start, so ::1 is usable at once without duplicate address detection.
    lwip.ip6_addr_state[0] = IP6_ADDR_PREFERRED;
    netif_set_up(&lwip);
    lwip.rs_count = 0;  // no router solicitations
}

tm_interface *route_to(const tm_sockaddr &destination, tm_interface *device)
{
    ip_addr_t to = to_lwip(destination);
    netif *lwip = device             ? &device->lwip
                  : IP_IS_V6_VAL(to) ? ip6_route(IP6_ADDR_ANY6, ip_2_ip6(&to))
                                     : ip4_route(ip_2_ip4(&to));
    // lwIP may fall back on its default interface, so an IPv4 answer is checked again, as is a
    // given `device`. An IPv6 one is taken as it is.
    if (!lwip || (IP_IS_V4_VAL(to) && !reaches_ipv4(interface_of(lwip), destination.ipv4)))
        return nullptr;
    return &interface_of(lwip);
}

void choose_default_interface()
{
    // Of equal ranks the first, and so the oldest, wins. The list must not be empty. If even the
    // best is unfit, lwIP gets no default.
    tm_interface &best = *std::ranges::max_element(list.all, {}, rank_as_default);
    netif_set_default(rank_as_default(best) != unfit ? &best.lwip : nullptr);
}

void abort_waiting_connections(tm_interface &interface)
{
    // The address is cleared as it is taken, so a second call passes 0, for which lwIP ends
    // nothing.
    ip_addr_t removed = to_lwip({.ipv4 = std::exchange(interface.removed_address, 0)});
    tcp_netif_ip_addr_changed(&removed, IP4_ADDR_ANY);
}

tm_interface *owner_of(const ip_addr_t &address)
{
    // An interface without an IPv4 address holds 0 and would match here.
    if (ip_addr_isany_val(address))
        return nullptr;
    for (tm_interface &interface : list.all) {
        if (IP_IS_V6_VAL(address)
                ? netif_get_ip6_addr_match(&interface.lwip, ip_2_ip6(&address)) >= 0
                : ip_addr_cmp(&address, &interface.lwip.ip_addr))
            return &interface;
    }
    return nullptr;
}

// Gives a reference to the stored pointer, so that callers can set the interface by assignment.
tm_interface *&default_multicast_interface(int family)
{
    return family == TM_AF_INET6 ? list.ipv6_multicast : list.ipv4_multicast;
}

}  // namespace tcpip

tm_interface *tcpip_find_interface(const char *name)
{
    for (tm_interface &interface : list.all) {
        if (name && interface.name == name)
            return &interface;
    }
    return nullptr;
}

tm_interface *tcpip_interface_by_index(unsigned index)
{
    // Rules out 0 first, as `index - 1` would wrap. Index 1 is the first record.
    if (index == 0 || index > list.all.size())
        return nullptr;
    return &*std::next(list.all.begin(), index - 1);
}

unsigned tfIfNameToIndex(const char *name)
{
    return tcpip_interface_index(tcpip_find_interface(name));
}

const char *tfIfIndexToName(unsigned index)
{
    const tm_interface *interface = tcpip_interface_by_index(index);
    return interface ? interface->name.c_str() : nullptr;
}

unsigned tcpip_interface_index(const tm_interface *interface)
{
    return interface ? netif_get_index(&interface->lwip) : 0;
}

bool tcpip_interface_is_open(const tm_interface *interface)
{
    return netif_is_up(&interface->lwip);
}

tm_mac_addr tcpip_interface_mac(const tm_interface *interface)
{
    return std::to_array(interface->lwip.hwaddr);
}

void tcpip_set_interface_word(tm_interface *interface, std::uintptr_t word)
{
    interface->word = word;
}

std::uintptr_t tcpip_interface_word(const tm_interface *interface)
{
    return interface->word;
}
