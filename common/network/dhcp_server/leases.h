// leases.h: who has which address of the printer's own network.
//
// The table has an entry for each address of one /24 network. Only those of the pool are given out:
//
//     free ──> offered ──> in use ──> free, when the client gives it back or its time is over
//                 └───────────┴─────> forbidden, when the client finds a stranger there
//
// An expired offer or lease stays with its client until a search for another client's address comes
// across it.
//
// Addresses are in network byte order. Hardware addresses are raw bytes, of which DHCP clients have
// six. Not thread-safe.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>

#include "common/network/dhcp_server/dhcp_settings.h"

// How a client names itself. Two are the same client when they have the same `id`.
struct dhcpd_client {
    std::string_view id;
    std::string_view hw_addr;
    std::string_view hostname;
};

enum class dhcpd_state : std::uint8_t { free, offered, in_use, forbidden };

struct dhcpd_lease {
    std::uint32_t ipAddress = 0;
    dhcpd_state state = dhcpd_state::forbidden;
    std::uint64_t end_s = 0;  // of the offer or lease, in seconds since the printer's start
    std::string id, hw_addr, hostname;  // of the client; empty in a free entry
    std::string reserved_for;           // a hardware address, or empty
};

class dhcpd_leases {
public:
    // Takes new settings, without their reservations. Clients keep those addresses that lie in the
    // new pool. Returns false, with no address to give, when the pool is empty or isn't in the
    // server's /24 network.
    bool dhcpd_initDatabase(const dhcpd_info_t &settings);
    // Replaces all reservations.
    void load_reservations(std::span<const dhcpd_reservation_t> reservations);

    const dhcpd_info_t &configData() const { return configData_; }

    // --- addresses to offer

    // The address that is reserved for the client, unless another still has it.
    std::optional<std::uint32_t> find_reserved(const dhcpd_client &client);
    // The address that the client has or had.
    std::optional<std::uint32_t> find_client(const dhcpd_client &client);
    // Any address that isn't reserved. When all are taken, that of an expired lease or of an offer,
    // and at last one that was declined: a guest that declines whatever it gets mustn't keep the
    // others out.
    std::optional<std::uint32_t> find_free_address();
    // Keeps a free address for the client, for 20 s.
    void markAddressAsOffered(std::uint32_t address, const dhcpd_client &client);

    // --- leases. These return for how many seconds the client has the address, or nothing when it
    // can't have it.

    // Begins a lease of an address that was offered to the client or is free, or renews its own.
    std::optional<std::uint32_t> assign(std::uint32_t address, const dhcpd_client &client);

    // For a while after the printer's start, these two also begin a lease of a free address: the
    // client may have got it before.

    // Renews the client's lease.
    std::optional<std::uint32_t> extend(std::uint32_t address, const dhcpd_client &client);
    // For a client that was restarted and still knows its address: what is left of its lease.
    std::optional<std::uint32_t> check(std::uint32_t address, const dhcpd_client &client);

    // Ends the lease, if it is the client's.
    void release(std::uint32_t address, const dhcpd_client &client);
    void drop_offers(const dhcpd_client &client);
    // Keeps the address from all clients, until the server starts again or no other is left.
    void markAddressAsForbidden(std::uint32_t address);

    // All addresses that are offered or in use, in order.
    void for_each_lease(const std::function<void(const dhcpd_lease &)> &visit) const;

private:
    std::span<dhcpd_lease> pool();
    dhcpd_lease *find(std::uint32_t address);
    bool is_never_given(std::uint32_t address) const;
    std::uint32_t begin_lease(dhcpd_lease &entry, const dhcpd_client &client) const;
    bool is_restart_grace() const;

    dhcpd_info_t configData_{};
    std::array<dhcpd_lease, 256> addressTable_;
};
