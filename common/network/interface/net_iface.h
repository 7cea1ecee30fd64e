// net_iface.h: the printer's network interfaces: their state, the names and addresses in use, and
// who is told when these change. The stored settings are in net_iface_vars.h.
//
// An interface has two numbers. Its *index* is the TCP/IP stack's, and is what nearly every call
// takes. Its *slot* (`iface_enum`) counts from 0 and suits per-interface tables.
//
// Any thread may call. IPv4 addresses are in network byte order. Getters clear their output first;
// texts are cut to the buffer and always terminated.
//
// Where nothing else is said, an `int` result is NET_IFACE_OK, NET_IFACE_NOT_FOUND for an index
// that no interface has, or NET_IFACE_FAIL when there is no such value.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "common/network/link/net_link.h"
#include "common/system/platform/phys_addr.h"

constexpr int NET_IFACE_OK = 0;
constexpr int NET_IFACE_FAIL = -1;
constexpr int NET_IFACE_NOT_FOUND = -11;
constexpr int NET_IFACE_OUT_OF_RANGE = -12;

// Sizes of buffers for names, with the terminator.
constexpr std::size_t NET_IFACE_NAME_SIZE = 16;
constexpr std::size_t NET_IFACE_HOSTNAME_SIZE = 16;
constexpr std::size_t NET_IFACE_DOMAINNAME_SIZE = 64;

enum net_iface_slot : unsigned {
    net_iface_main_slot,          // over Ethernet or the Wi-Fi station
    net_iface_access_point_slot,  // the printer's own Wi-Fi network
};
// The names by slot.
inline constexpr const char *g_net_iface_names[] = {"NetDrvr", "uAP_drvr"};

// --- slots and indexes

unsigned net_iface_get_count();
// 0 for an empty slot.
unsigned net_iface_enum_to_index(unsigned iface_enum);
constexpr unsigned NET_IFACE_NO_ENUM = 255;
// The slot, or NET_IFACE_NO_ENUM for an index that no interface has.
unsigned net_iface_get_enum(unsigned index);
// The index of "NetDrvr"; 0 when the printer has no network.
inline unsigned net_iface_main_index()
{
    return net_iface_enum_to_index(net_iface_main_slot);
}
// 0-9, A-Z, a-z, '+' and '/' for 0 to 63, else NUL: the last character of a settings block's label.
char net_iface_index_char(unsigned number);

// The interface on which a socket's connection arrived; 0 for one that is no interface of ours.
unsigned net_iface_get_socket_iface_index(int socket);
struct net_iface_socket_info {
    net_mac_address phys_addr;
    char name[NET_IFACE_NAME_SIZE];
};
// The same interface's MAC address and name. Returns 0 or -1.
int net_iface_get_socket_info(int socket, net_iface_socket_info *socketInfo);

// --- observers

enum net_iface_event : std::uint32_t {
    NET_IFACE_EVENT_IPV4 = 0x1,             // the address came or went, or the host name changed
    NET_IFACE_EVENT_IPV6_LOCAL = 0x2,       // the link-local address came or went
    NET_IFACE_EVENT_IPV6_GLOBAL = 0x4,      // NET_IFACE_STATUS_IPV6_GLOBAL_CONFIGURED came or went
    NET_IFACE_EVENT_RESET = 0x8,            // the interface opens, or has lost its link
    NET_IFACE_EVENT_DOWN_PENDING = 0x1000,  // accepted in masks; never delivered
};

// Runs in a network thread with no lock held, and must not wait long. `events` only says what
// changed: the getters below give the new state.
using net_iface_event_cb = void (*)(std::uint32_t events, std::uintptr_t user_data);

struct net_iface_event_node;
// Null when no interface has that index. Observers are called newest first.
net_iface_event_node *net_iface_register_event_cb(unsigned index, std::uint32_t event_mask,
                                                  net_iface_event_cb callback,
                                                  std::uintptr_t user_data);
// May be called from any observer's callback. A null node is fine. NET_IFACE_NOT_FOUND: it was
// removed before.
int net_iface_unregister_event_cb(net_iface_event_node *node);
// Acknowledges NET_IFACE_EVENT_DOWN_PENDING. Nothing waits for that.
inline void net_iface_event_ack(net_iface_event_node *) {}

// For the NetBIOS name service: called with the slot two seconds after the host name changed, just
// before the observers get NET_IFACE_EVENT_IPV4.
void net_iface_set_hostname_hook(void (*nbns_name_reregister)(unsigned iface_enum));

// --- status

enum net_iface_status_bit : std::uint32_t {
    NET_IFACE_STATUS_STARTED = 0x00000001,
    NET_IFACE_STATUS_LINK_UP = 0x00000002,
    NET_IFACE_STATUS_IPV4_ENABLED = 0x00000100,
    NET_IFACE_STATUS_IPV4_CONFIGURING = 0x00000200,
    NET_IFACE_STATUS_IPV4_CONFIGURED = 0x00000400,
    NET_IFACE_STATUS_IPV4_ADDR_IN_USE = 0x00001000,   // another station claims the address
    NET_IFACE_STATUS_IPV4_ADDR_INVALID = 0x00002000,  // no static address has been set
    NET_IFACE_STATUS_IPV4_TIMED_OUT = 0x00004000,     // no server has answered
    NET_IFACE_STATUS_IPV6_ENABLED = 0x00100000,
    NET_IFACE_STATUS_IPV6_CONFIGURING = 0x00200000,
    NET_IFACE_STATUS_IPV6_LOCAL_CONFIGURED = 0x00400000,
    // 20 s after the link-local address, whether there is a global one or not.
    NET_IFACE_STATUS_IPV6_GLOBAL_CONFIGURED = 0x00800000,
    NET_IFACE_STATUS_IPV6_GLOBAL_TIMED_OUT = 0x01000000,  // there was none by then
    NET_IFACE_STATUS_IPV6_GLOBAL_LOST = 0x02000000,       // the last global address has gone
    NET_IFACE_STATUS_IPV6_LOCAL_IN_USE = 0x10000000,      // a neighbour has the link-local address
};
int net_iface_get_status(unsigned index, std::uint32_t *status);
bool net_iface_is_link_up(unsigned index);
// Whether waiting for data from the network makes sense at all.
bool net_iface_network_available();

int net_iface_get_ipv4_configured(unsigned index, bool *configured);
int net_iface_get_ipv6_local_configured(unsigned index, bool *configured);
int net_iface_get_ipv6_global_configured(unsigned index, bool *configured);

enum net_iface_ipv4_state : std::uint8_t {
    IPV4_UNCONFIGURED,
    IPV4_CLOSING,
    IPV4_CONFIGURING,
    IPV4_RECONFIGURING,  // being removed in order to configure again
    IPV4_CONFIGURED,
};
// The state of the interface that handled a message last, not counting the messages that an
// interface gets while it waits for its link.
net_iface_ipv4_state net_iface_get_last_ipv4_cfg_state();
// 0 when the main interface has its IPv4 address, else 255.
int net_iface_sta_ipv4_status();

// The link that carries the interface now; 0 when none is up.
int net_iface_get_link_index(unsigned index, unsigned *link_index);
int net_iface_get_link_phys_addr(unsigned link_index, std::uint8_t *phys_addr, std::size_t count);

// --- the names in use

enum net_iface_origin : std::uint8_t {
    NET_IFACE_ORIGIN_DEFAULT,  // for the domain: none
    NET_IFACE_ORIGIN_MANUAL,
    NET_IFACE_ORIGIN_DHCPV4,
    NET_IFACE_ORIGIN_DHCPV6,
};
// Where the name really comes from: a source that has none falls back to manual, then default.
int net_iface_get_hostname_origin(unsigned index, net_iface_origin *origin);
int net_iface_get_domain_origin(unsigned index, net_iface_origin *origin);
int net_iface_get_hostname(unsigned index, char *hostname, std::size_t size);
int net_iface_get_domain(unsigned index, char *domain, std::size_t size);

// The maker, "-" and the last three bytes of the MAC address.
int net_iface_get_default_hostname(char *hostname, std::size_t size);
// What the servers supplied; empty when they gave no valid name.
int net_iface_get_dhcpv4_hostname(unsigned index, char *hostname, std::size_t size);
int net_iface_get_dhcpv4_domain(unsigned index, char *domain, std::size_t size);
int net_iface_get_dhcpv6_hostname(unsigned index, char *hostname, std::size_t size);
int net_iface_get_dhcpv6_domain(unsigned index, char *domain, std::size_t size);

// "http://192.0.2.7", and "http://[2001:db8::7]" or empty.
int net_iface_get_ipv4_device_url(unsigned index, char *url, std::size_t size);
int net_iface_get_ipv6_device_url(unsigned index, char *url, std::size_t size);

// --- IPv4: what the interface has now, or 0. The address of the settings may be another host's.

int net_iface_get_ipv4_addr(unsigned index, std::uint32_t *ipv4_addr);
int net_iface_get_ipv4_subnet_mask(unsigned index, std::uint32_t *mask);
int net_iface_get_ipv4_gateway(unsigned index, std::uint32_t *ipv4_addr);

// The stored WINS server when the interface is set to manual or has its address by BOOTP, else the
// one that DHCP has named, or 0.
int net_iface_get_var_ipv4_wins_addr(unsigned index, std::uint32_t *ipv4_addr);
// The stored DNS servers when the interface is set to manual, else those that DHCP has named.
// `which`: 0 primary, 1 secondary, else NET_IFACE_OUT_OF_RANGE. NET_IFACE_FAIL when DHCP should
// have named a server and hasn't.
int net_iface_get_ipv4_dns_addr(unsigned index, unsigned which, std::uint32_t *ipv4_addr);
int net_iface_get_dhcpv4_dns_addr(unsigned index, unsigned which, std::uint32_t *ipv4_addr);
int net_iface_get_ipv4_dns_origin(unsigned index, net_iface_origin *origin);
// The DHCP or BOOTP server.
int net_iface_get_ipv4_boot_server_addr(unsigned index, std::uint32_t *ipv4_addr);

constexpr std::int32_t NET_IFACE_INFINITE = -1;
// What is left of the DHCP lease, or NET_IFACE_INFINITE; 0 without a lease.
int net_iface_get_ipv4_lease_remaining(unsigned index, std::int32_t *seconds);

enum net_iface_arp_result : int {
    NET_IFACE_ARP_NOT_ASKED = -1,  // the question couldn't be sent
    NET_IFACE_ARP_IN_USE,
    NET_IFACE_ARP_FREE,  // nobody answered
};
// Asks the network whether an address is free, which takes 250 ms.
net_iface_arp_result net_iface_arp_check_addr(unsigned index, std::uint32_t ipv4_addr);

// --- IPv6: an address that the interface doesn't have is all zeros

struct net_ipv6_addr {
    std::array<std::uint8_t, 16> addr = {};
    std::uint8_t prefix_len = 0;
    std::uint8_t padding[3] = {};

    bool is_zero() const { return addr == decltype(addr){}; }
    bool operator==(const net_ipv6_addr &) const = default;
};

// Names one of the interface's addresses for as long as it has that address.
using net_iface_ipv6_handle = const struct net_iface_ipv6_addr_t *;

int net_iface_get_ipv6_link_local_addr(unsigned index, net_ipv6_addr *ipv6_addr,
                                       net_iface_ipv6_handle *addr_hndl = nullptr);
// The other addresses, the best first. The handle is null behind the last one, and after a
// failure. NET_IFACE_FAIL: the previous address has gone meanwhile.
int net_iface_get_ipv6_preferred_addr(unsigned index, net_ipv6_addr *ipv6_addr,
                                      net_iface_ipv6_handle *addr_hndl = nullptr);
int net_iface_get_ipv6_next_preferred_addr(unsigned index, net_ipv6_addr *ipv6_addr,
                                           net_iface_ipv6_handle *addr_hndl,
                                           net_iface_ipv6_handle previous);

enum net_iface_ipv6_method : std::uint8_t {
    NET_IFACE_IPV6_CONFIGURED_MANUAL,
    NET_IFACE_IPV6_CONFIGURED_LINKLOCAL,
    NET_IFACE_IPV6_CONFIGURED_STATELESS,
    NET_IFACE_IPV6_CONFIGURED_DHCPV6,
};
struct net_iface_ipv6_addr_info {
    net_iface_ipv6_method config_method;
    std::int32_t preferred_seconds;  // what remains, or NET_IFACE_INFINITE
    std::int32_t valid_seconds;
};
int net_iface_get_ipv6_addr_info(unsigned index, net_iface_ipv6_addr_info *addr_info,
                                 net_iface_ipv6_handle addr_hndl);

// `which` counts from 0. The address is all zeros behind the last server.
int net_iface_get_dhcpv6_dns_addr(unsigned index, unsigned which, net_ipv6_addr *ipv6_addr);
// NET_IFACE_FAIL without a lease.
int net_iface_get_dhcpv6_server_addr(unsigned index, net_ipv6_addr *ipv6_addr);

// --- start and end

// Starts the stack, the product's links and their interfaces, and returns when the interfaces
// exist. They open once all services have started.
int net_iface_init();
// The same over other links. The rows must stay.
int net_iface_init(std::span<const struct net_link_config_row_t> links);
// Registers the OIDs of the interfaces. Their index is the interface's; 0 also means the main one.
void net_iface_oids_init();
// What setting OID_NETWORK_IPV4_ADDRESS gives for an address that another station has.
constexpr int net_iface_oid_address_in_use = -1000;
// Stops the network hardware before the power goes. Returns 0, or -1 when the Wi-Fi module refuses.
int net_iface_shutdown();
