// ipv6.h: an interface's IPv6 addresses, and the DHCPv6 client.
//
// Functions return a result of tcpip.h. Callbacks run in the interface's receive thread. An
// interface holds six addresses at most, each under a multihome index that tells its origin.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "kits/tcpip/interface.h"

// The first index of each origin.
constexpr unsigned TM_6_MHOME_MANUAL = 0;  // to 3
constexpr unsigned TM_6_MHOME_LINK_LOCAL = 4;
constexpr unsigned TM_6_MHOME_STATELESS = 5;   // to 8
constexpr unsigned TM_6_MHOME_DHCP = 9;        // to 12
constexpr unsigned TM_6_MAX_LOCAL_MHOME = 13;  // how many indexes there are

constexpr std::uint32_t TM_6_INFINITE_LIFETIME = 0xFFFFFFFF;

// An address reports STARTED, then FAILED or COMPLETE, and in the end INVALIDATED, also after
// FAILED. The two ALL events are the DHCPv6 client's, and name no address. Loopback, multicast and
// IPv4-mapped addresses are never configured.
enum tm_6_address_event {
    TM_6_DEV_ADDR_CONFIG_STARTED = 1,
    TM_6_DEV_ADDR_CONFIG_FAILED,
    TM_6_DEV_ADDR_CONFIG_COMPLETE,
    TM_6_DEV_ADDR_DUP_DETECTED,
    TM_6_DEV_ADDR_DEPRECATED,
    TM_6_DEV_ADDR_PREFERRED,
    TM_6_DEV_ADDR_INVALIDATED,
    TM_6_DEV_ADDR_ALL_RELEASED,
    TM_6_DEV_ADDR_ALL_DECLINED,  // the client has stopped; tfNgConfigInterface() starts it again
};
using tm_6_address_callback = void (*)(tm_interface *, unsigned multihome, const tm_in6_addr &,
                                       tm_6_address_event);

// What the link-local and the stateless addresses are made from; the MAC address unless set.
int tf6Eui48SetInterfaceId(tm_interface *interface, const tm_mac_addr &eui48);

// Opens the driver if necessary, and starts the link-local address, the `manual` one unless that is
// all zero or unusable, router solicitation and, with `use_dhcp`, the DHCPv6 client. Returns
// TM_EINPROGRESS, or TM_EALREADY when IPv6 is open.
int tfNgOpenInterface(tm_interface *interface, const tm_in6_addr &manual, unsigned prefix_length,
                      bool use_dhcp, tm_6_address_callback callback);
// Starts the DHCPv6 client, unless it runs. TM_ENETDOWN while IPv6 is closed.
int tfNgConfigInterface(tm_interface *interface);
// Removes an address, or gives TM_ENOENT. Removing the link-local one, even a failed one, closes
// IPv6: all addresses go, and no further address event comes.
int tfNgUnConfigInterface(tm_interface *interface, unsigned multihome);

// TM_ENETDOWN while IPv6 is closed, TM_ENOENT when the index has no address.
int tfNgGetIpAddress(const tm_interface *interface, unsigned multihome, tm_in6_addr *address);
int tfNgGetPrefixLen(const tm_interface *interface, unsigned multihome, unsigned *length);
// In seconds from now, or TM_6_INFINITE_LIFETIME.
int tf6GetAddrLifetimes(const tm_interface *interface, unsigned multihome, std::uint32_t *preferred,
                        std::uint32_t *valid);

// Makes this the interface for destinations that no other one reaches, until its IPv6 is closed. An
// interface that has an IPv4 address takes precedence.
int tf6RtAddRoute(tm_interface *interface);
// Where multicasts go when a socket names no interface.
int tf6SetMcastInterface(tm_interface *interface);

// --- DHCPv6 (RFC 8415), with one association of non-temporary addresses

enum tm_6_dhcp_event {
    TM_6_DHCP_EVENT_NO_SERVER,        // an offer or a renewal gave no address; starts over
    TM_6_DHCP_EVENT_SOLICIT_TIMEOUT,  // once; the client goes on, ever more slowly
    TM_6_DHCP_EVENT_CONFIRM_FAILED,   // these two never come: no lease is kept across a close
    TM_6_DHCP_EVENT_CONFIRM_OK,
    TM_6_DHCP_EVENT_INFO_RECEIVED,  // there is a new lease
    TM_6_DHCP_EVENT_LEASE_RENEWED,
    TM_6_DHCP_EVENT_STOPPED,
};
using tm_6_dhcp_callback = void (*)(tm_interface *, tm_6_dhcp_event);

struct tm_6_boot_entry {
    struct leased {
        tm_in6_addr address;
        std::uint32_t preferred;  // seconds, as the server gave them
        std::uint32_t valid;
    };
    std::vector<leased> addresses;
    std::vector<tm_in6_addr> dns;
    tm_in6_addr server = {};
    std::string fqdn;  // the texts are unchecked
    std::vector<std::string> domains;
};

// These set the client up before tfNgOpenInterface() or tfNgConfigInterface() starts it;
// tfUserSetFqdn() of ipv4.h gives it its name.
int tf6UseDhcp(tm_interface *interface, tm_6_dhcp_callback callback);

// What to ask the server for, besides an address.
constexpr unsigned TM_6_DHCP_REQUEST_DNS = 0x1;
constexpr unsigned TM_6_DHCP_REQUEST_DOMAINS = 0x2;
int tf6DhcpSetOption(tm_interface *interface, unsigned requests);
// The times to propose, in seconds: `t1` until the client renews the lease with its server, `t2`
// until it asks any server.
int tf6DhcpSetIaOption(tm_interface *interface, std::uint32_t t1, std::uint32_t t2);
int tf6DhcpSetAddrOption(tm_interface *interface, std::uint32_t preferred, std::uint32_t valid);

// Releases the addresses. Always succeeds, and TM_6_DHCP_EVENT_STOPPED always follows.
int tf6DhcpUserStop(tm_interface *interface);
// The lease that the client holds now.
std::optional<tm_6_boot_entry> tf6DhcpGetBootEntry(const tm_interface *interface);
