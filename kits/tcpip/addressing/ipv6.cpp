// ipv6.cpp: the calls of ipv6.h.
#include "kits/tcpip/ipv6.h"

#include "kits/tcpip/stack/interfaces.h"

using tcpip::settle_on_return;
using address_record = tcpip::ipv6_addresses::record;

namespace {

// Shared frame of the getters below. A closed interface gives TM_ENETDOWN before the index is even
// looked up, an unknown index gives TM_ENOENT, and `use` runs only on a record that exists, so the
// caller's outputs stay untouched on both errors.
template <typename Use>
int with_address(const tm_interface *interface, unsigned multihome, Use use)
{
    if (!interface->ipv6.is_open())
        return TM_ENETDOWN;
    const address_record *found = interface->ipv6.find(multihome);
    if (!found)
        return TM_ENOENT;
    use(*found);
    return TM_ENOERROR;
}

}  // namespace

// Only stores the id. ipv6.open() builds the link-local address from it, so a call after
// tfNgOpenInterface() has no effect on the address until IPv6 is opened again.
int tf6Eui48SetInterfaceId(tm_interface *interface, const tm_mac_addr &eui48)
{
    interface->ipv6.interface_id = eui48;
    return TM_ENOERROR;
}

// TM_EINPROGRESS is the result of success: duplicate detection is still under way, and `callback`
// hears how each address fares. An Ethernet port that is already up is no error, but IPv6 that is
// already open is.
int tfNgOpenInterface(tm_interface *interface, const tm_in6_addr &manual, unsigned prefix_length,
                      bool use_dhcp, tm_6_address_callback callback)
{
    if (int result = tfOpenInterface(interface); result != TM_ENOERROR)
        return result;
    if (interface->ipv6.is_open())
        return TM_EALREADY;
    settle_on_return settle;
    // Must come before add_manual(), since the link-local address has to take slot 0, whose record
    // is what is_open() tests.
    interface->ipv6.open(callback);
    interface->ipv6.add_manual(manual, prefix_length);
    if (use_dhcp)
        interface->dhcp6.start();
    return TM_EINPROGRESS;
}

int tfNgConfigInterface(tm_interface *interface)
{
    if (!interface->ipv6.is_open())
        return TM_ENETDOWN;
    interface->dhcp6.start();
    return TM_ENOERROR;
}

// The link-local index shuts down IPv6 as a whole; another index takes away just that address. A
// closed interface has no records, so it ends in TM_ENOENT without a check of its own.
int tfNgUnConfigInterface(tm_interface *interface, unsigned multihome)
{
    const address_record *found = interface->ipv6.find(multihome);
    if (!found)
        return TM_ENOENT;
    settle_on_return settle;
    if (multihome == TM_6_MHOME_LINK_LOCAL) {
        interface->dhcp6.abandon();
        interface->ipv6.close();
    } else {
        // This path reports TM_6_DEV_ADDR_INVALIDATED, whereas close() drops the records without
        // an event.
        interface->ipv6.remove(*found);
    }
    return TM_ENOERROR;
}

int tfNgGetIpAddress(const tm_interface *interface, unsigned multihome, tm_in6_addr *address)
{
    return with_address(interface, multihome,
                        [&](const address_record &found) { *address = found.address; });
}

int tfNgGetPrefixLen(const tm_interface *interface, unsigned multihome, unsigned *length)
{
    return with_address(interface, multihome,
                        [&](const address_record &found) { *length = found.prefix_length; });
}

int tf6GetAddrLifetimes(const tm_interface *interface, unsigned multihome, std::uint32_t *preferred,
                        std::uint32_t *valid)
{
    return with_address(interface, multihome, [&](const address_record &found) {
        interface->ipv6.get_lifetimes(found, *preferred, *valid);
    });
}

// ipv6.close() clears this flag again, so the route has to be added anew after IPv6 is reopened.
int tf6RtAddRoute(tm_interface *interface)
{
    interface->has_ipv6_default_route = true;
    tcpip::choose_default_interface();
    return TM_ENOERROR;
}

// There is one such interface for the whole stack and address family, so the last call wins.
int tf6SetMcastInterface(tm_interface *interface)
{
    tcpip::default_multicast_interface(TM_AF_INET6) = interface;
    return TM_ENOERROR;
}

// --- DHCPv6

int tf6UseDhcp(tm_interface *interface, tm_6_dhcp_callback callback)
{
    interface->dhcp6.callback = callback;
    return TM_ENOERROR;
}

int tf6DhcpSetOption(tm_interface *interface, unsigned requests)
{
    interface->dhcp6.wishes.requests = requests;
    return TM_ENOERROR;
}

// Both times are in seconds. Like the other option calls here, this only records a wish and sends
// nothing itself.
int tf6DhcpSetIaOption(tm_interface *interface, std::uint32_t t1, std::uint32_t t2)
{
    interface->dhcp6.wishes.renew_s = t1;
    interface->dhcp6.wishes.rebind_s = t2;
    return TM_ENOERROR;
}

int tf6DhcpSetAddrOption(tm_interface *interface, std::uint32_t preferred, std::uint32_t valid)
{
    interface->dhcp6.wishes.preferred_s = preferred;
    interface->dhcp6.wishes.valid_s = valid;
    return TM_ENOERROR;
}

int tf6DhcpUserStop(tm_interface *interface)
{
    settle_on_return settle;
    interface->dhcp6.release();
    return TM_ENOERROR;
}

std::optional<tm_6_boot_entry> tf6DhcpGetBootEntry(const tm_interface *interface)
{
    return interface->dhcp6.lease();
}
