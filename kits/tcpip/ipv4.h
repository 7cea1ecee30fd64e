// ipv4.h: an interface's IPv4 address and routes, conflict detection, and the DHCP and BOOTP
// client.
//
// Functions return a result of tcpip.h. Callbacks run in the interface's receive thread; none comes
// after the call that stops its source.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "kits/tcpip/interface.h"

// --- address and routes

// Gives an open interface its address, and takes its gateway away. TM_ENETDOWN when it is closed,
// TM_EADDRNOTAVAIL when no station can have the address.
int tfFinishOpenInterface(tm_interface *interface, std::uint32_t address, std::uint32_t mask);
// Removes address and gateway. Connections wait for the address to come back, as after a cable was
// pulled, and are aborted when the interface gets another one. TM_ENOENT without an address.
int tfUnConfigInterface(tm_interface *interface);
// These two give TM_ENETDOWN, and store 0, while there is no address.
int tfGetIpAddress(const tm_interface *interface, std::uint32_t *address);
int tfGetNetMask(const tm_interface *interface, std::uint32_t *mask);

// Where multicasts go when a socket names no interface.
int tfSetMcastInterface(tm_interface *interface);

// The own address as gateway means that every destination is on the link. TM_EROUTEEXISTS when the
// interface has a gateway already, TM_ENETDOWN when it has no address.
int tfAddDefaultGateway(tm_interface *interface, std::uint32_t gateway);
// These two give TM_ENOENT when the interface has no gateway.
int tfGetDefaultGateway(const tm_interface *interface, std::uint32_t *gateway);
int tfDelDefaultGateway(tm_interface *interface);
// Declares a network to be on the interface's link. Only 169.254.0.0/16 is supported.
int tfAddStaticRoute(tm_interface *interface, std::uint32_t network, std::uint32_t mask);

// Forgets all that the ARP cache holds for the interface on which this address was found. TM_ENOENT
// when the cache doesn't hold the address.
int tfDelArpEntryByIpAddr(std::uint32_t address);

// --- conflict detection (RFC 5227); several addresses may be watched at once

// `result` is TM_EADDRINUSE whenever another station claims the address, which also ends the
// probes, and 0 when the probes have ended without that.
using tm_collision_callback = void (*)(tm_interface *, std::uint32_t address, int result);

// Starts to watch. TM_EADDRINUSE, and no watch, when the ARP cache holds the address; TM_EALREADY
// when it is watched.
int tfUseCollisionDetection(tm_interface *interface, std::uint32_t address,
                            tm_collision_callback callback);
// TM_ENOENT when it isn't watched.
int tfCancelCollisionDetection(tm_interface *interface, std::uint32_t address);
// Sends `count` ARP probes for the address, the first at once and the others `interval_ms` apart,
// and reports to its watch after `total_ms`. TM_ENOENT without a watch. For the interface's own
// address they are announcements, and need none.
int tfUserStartArpSend(tm_interface *interface, std::uint32_t address, unsigned count,
                       std::uint32_t interval_ms, std::uint32_t total_ms);

// A random address from 169.254.1.1 to 169.254.254.254.
std::uint32_t tfAutoIPPickIpAddress();

// --- DHCP and BOOTP: one of the two runs at a time. The client only obtains and keeps the lease;
// the caller configures the interface with it.

constexpr std::uint32_t TM_INFINITE_LEASE = 0xFFFFFFFF;

// What the server said. What it left out is 0 or empty. Its texts are unchecked.
struct tm_boot_entry {
    std::uint32_t address = 0;
    std::uint32_t mask = 0;  // that of the address's class when the server gave none
    std::uint32_t router = 0;
    std::uint32_t server = 0;
    std::uint32_t dns[2] = {};
    std::uint32_t wins[2] = {};
    std::uint32_t lease_ms = TM_INFINITE_LEASE;  // a finite one is 10 s to 24 days
    std::string host_name;
    std::string domain_name;
};

// `result` is 0 for a new or renewed lease. The others leave the client stopped: TM_EPERM (a NAK,
// or another address for a lease that was to be renewed), TM_ETIMEDOUT (no answer, or the lease has
// expired) and TM_EADDRINUSE (BOOTP: the ARP cache holds the address).
using tm_boot_callback = void (*)(tm_interface *, int result);

enum tm_interface_option {
    TM_DEV_OPTIONS_BOOT_RETRIES,  // sends for each exchange; 4 unless set
    TM_DEV_OPTIONS_BOOT_TIMEOUT,  // seconds until the first resend, then doubled; 2 unless set
};
int tfInterfaceSetOptions(tm_interface *interface, tm_interface_option option, unsigned value);

// The address to ask the server for; 0: any.
int tfDhcpConfSet(tm_interface *interface, std::uint32_t requested_address);
// The name for the client FQDN option of DHCP and DHCPv6; an empty one isn't sent.
int tfUserSetFqdn(tm_interface *interface, std::string_view name);
// An option for every DISCOVER and REQUEST. An empty value removes it. TM_EMSGSIZE above 255 bytes.
int tfDhcpConfSetOption(tm_interface *interface, std::uint8_t code,
                        std::span<const std::uint8_t> value);

// Return TM_EINPROGRESS when the client has started, TM_EALREADY when one is running, and
// TM_ENETDOWN while the interface is closed.
int tfDhcpUserStart(tm_interface *interface, tm_boot_callback callback);
int tfBootpUserStart(tm_interface *interface, tm_boot_callback callback);
// Always succeed, and leave the other protocol's client alone. A DHCP lease is released.
int tfDhcpUserStop(tm_interface *interface);
int tfBootpUserStop(tm_interface *interface);

// The lease that the client holds now, if it speaks that protocol.
std::optional<tm_boot_entry> tfDhcpUserGetBootEntry(const tm_interface *interface);
std::optional<tm_boot_entry> tfBootpUserGetBootEntry(const tm_interface *interface);
