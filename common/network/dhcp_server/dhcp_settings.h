// dhcp_settings.h: the stored settings of the DHCP server. They also say which address the printer
// has in its own Wi-Fi network.
//
// Any thread may call. A change is stored at once. A running server takes new reservations at once,
// and everything else when it starts again.
#pragma once

#include <cstdint>
#include <functional>

#include "common/base/bytes/byte_reader.h"

// An address that only one client gets. All bytes are 0 in a free slot.
struct dhcpd_reservation_t {
    std::uint8_t ip_index;  // the address's host number
    std::uint8_t hw_addr_data[16];
    std::uint8_t hw_addr_len;

    byte_span hw_addr() const { return {hw_addr_data, hw_addr_len}; }
};
constexpr unsigned dhcpd_max_reservations = 8;

// As it lies in flash. Addresses are in network byte order, and texts end with a zero.
struct dhcpd_info_t {
    std::uint32_t serverAddress;
    std::uint32_t subnetMask;
    // The gateway, the domain and the DNS servers can be shown, but no client is told them.
    std::uint32_t gateway;
    char domainName[256];
    std::uint8_t numDNSServers;
    std::uint8_t reserved1[3];
    std::uint32_t dnsServer[4];
    std::uint32_t startAddress;  // of the pool, which lies within 256 addresses
    std::uint8_t numAddresses;
    std::uint8_t reserved2[3];
    std::uint32_t leaseTimeSecs;
    char iface[32];  // the server serves this interface alone
    std::uint8_t enable;
    std::uint8_t reserved3[3];
    std::uint32_t next_addr;  // always 0
    dhcpd_reservation_t ip_table[dhcpd_max_reservations];

    // The first and the last address of the pool, by their host numbers.
    std::uint8_t first_host() const { return static_cast<std::uint8_t>(startAddress >> 24); }
    int last_host() const { return first_host() + numAddresses - 1; }
};
static_assert(sizeof(dhcpd_info_t) == 484);

// The product defines this: the settings of a new printer.
dhcpd_info_t net_dhcpd_oem_get_config();

// The address with the host number `host` in the /24 network of `neighbour`.
constexpr std::uint32_t dhcpd_address_beside(std::uint32_t neighbour, unsigned host)
{
    return (neighbour & 0x00FFFFFF) | host << 24;
}

dhcpd_info_t dhcpd_var_get();
// Has `change` edit a copy of the settings, and stores it.
void dhcpd_var_change(const std::function<void(dhcpd_info_t &)> &change);
// Gives the printer another address. The pool and the gateway move to the new network with it.
void dhcpd_var_move_network(std::uint32_t server_address);
// Stores the settings of a new printer. The observer isn't told.
void dhcpd_var_restore_all();

// The one observer, which is called after each change, in the thread that made it. Returns -1 when
// there is one already.
int dhcpd_var_register_change_callback(void (*changed)());

// Returns 0, or -1 when the list is full, or has the host number or the hardware address already.
// Host number 0 is refused, and so are hardware addresses of more than 16 bytes.
int dhcpd_var_reserve_list_add(std::uint8_t ip_index, byte_span hw_addr);
// Removes the reservation of that host number, if there is one.
void dhcpd_var_reserve_list_remove(std::uint8_t ip_index);
void dhcpd_var_reserve_list_flush();

// Loads the settings. Until then dhcpd_var_get() gives those of a new printer,
// dhcpd_var_restore_all() does nothing, and nobody may call the functions that change something.
void dhcpd_var_init();
// Registers OID_WIFI_UAP_DHCP_*, which are read-only.
void dhcpd_oids_init();
