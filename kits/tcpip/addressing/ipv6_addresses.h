// ipv6_addresses.h: the IPv6 addresses of one interface, and their events.
//
// lwIP detects duplicates, and makes and ages the stateless addresses, but reports nothing. So each
// of its address slots has a record here, and events come from comparing the two.
#pragma once

#include "kits/tcpip/ipv6.h"
#include "kits/tcpip/stack/stack.h"

namespace tcpip {

class ipv6_addresses {
public:
    struct record {
        unsigned multihome;
        tm_in6_addr address;
        unsigned prefix_length;
        tm_6_address_event last_event = TM_6_DEV_ADDR_CONFIG_STARTED;
        deadline deprecate, expire;  // of a leased address
    };

    explicit ipv6_addresses(tm_interface &interface) : interface_{interface} {}

    void open(tm_6_address_callback callback);
    void close();
    bool is_open() const { return slots_[0].has_value(); }

    void add_manual(const tm_in6_addr &address, unsigned prefix_length);
    // Returns false when it is unusable, no slot is free, or its lifetime is 0.
    bool add_or_update_leased(const tm_6_boot_entry::leased &leased);
    void remove_leased();
    void remove(const record &removed);

    // The address of that multihome index, or null.
    const record *find(unsigned multihome) const;
    // Whether the interface may use that address now.
    bool owns(const tm_in6_addr &address) const;
    bool link_local_is_ready() const { return is_open() && owns(slots_[0]->address); }
    void get_lifetimes(const record &asked, std::uint32_t &preferred, std::uint32_t &valid) const;

    // Reports what lwIP has changed.
    void follow_lwip();
    // Ages the leased addresses, then calls follow_lwip(). The stack's timer calls this.
    void tick();
    // An event that names no address.
    void report(tm_6_address_event event);

    // What tf6Eui48SetInterfaceId() has set.
    std::optional<tm_mac_addr> interface_id;

private:
    static constexpr std::size_t slot_count = 6;

    // `slot_count` when no slot has the address.
    std::size_t slot_of(const tm_in6_addr &address) const;
    // `first_multihome` tells the address's origin.
    void add(const tm_in6_addr &address, unsigned prefix_length, unsigned first_multihome);
    // Makes the record for an address that lwIP has. Returns false when it had to take the address
    // away again.
    bool track(std::size_t slot, unsigned prefix_length, unsigned first_multihome);
    void follow_slot(std::size_t slot);
    void set_state(std::size_t slot, std::uint8_t state);
    void report(record &subject, tm_6_address_event event);

    tm_interface &interface_;
    tm_6_address_callback callback_ = nullptr;
    std::array<std::optional<record>, slot_count> slots_;  // the first is the link-local one
};

}  // namespace tcpip
