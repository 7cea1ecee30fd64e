/*
 * Keeps a record beside each of lwIP's address slots and turns the differences between the two
 * into events. open() fills slot 0 with the link-local address, and that record marks IPv6 as
 * open. Manual and leased addresses enter through add(), while stateless ones appear in lwIP first
 * and get their record from follow_slot(). tick() ages leased addresses by changing lwIP's state,
 * and the follow_lwip() after it reports the result. Events are posted to the port's reports,
 * which run later on the receive thread.
 */
#include "kits/tcpip/addressing/ipv6_addresses.h"

#include "kits/tcpip/stack/interfaces.h"

#include <lwip/nd6.h>

namespace tcpip {
namespace {

// An origin hands out the indexes from its first one up to that plus 3; a fifth address is refused
// by track().
constexpr unsigned addresses_of_an_origin = 4;
constexpr unsigned subnet_prefix_length = 64;
constexpr unsigned host_prefix_length = 128;

// Builds the modified EUI-64 form: 00:11:22:33:44:55 becomes fe80::211:22ff:fe33:4455, with FF FE
// put in the middle and 00 turned into 02.
tm_in6_addr link_local_address(const tm_mac_addr &id)
{
    auto first = static_cast<std::uint8_t>(id[0] ^ 0x02);  // the "universal" bit is inverted
    return {0xFE, 0x80, 0, 0, 0, 0, 0, 0, first, id[1], id[2], 0xFF, 0xFE, id[3], id[4], id[5]};
}

// Looks at the first byte alone, so the unspecified address :: is refused too. A caller that
// passes it as the manual address thus gets none.
bool is_usable(const tm_in6_addr &address)
{
    return address[0] != 0x00 && address[0] != 0xFF;  // loopback, IPv4-mapped and multicast are not
}

// Relies on TM_6_MHOME_DHCP starting the highest range of indexes.
bool is_leased(const ipv6_addresses::record &address)
{
    return address.multihome >= TM_6_MHOME_DHCP;
}

// An unset deadline stands for an infinite lifetime, so that value must be caught before it is
// multiplied as if it were seconds.
void set_lifetime(deadline &end, std::uint32_t seconds)
{
    if (seconds == TM_6_INFINITE_LIFETIME)
        end.clear();
    else
        end.set_in(seconds * ms_per_second);
}

// Rounds down: with 999 ms left the answer is 0, so tick() deprecates an address within the last
// second of its preferred time.
std::uint32_t lifetime_of(const deadline &end)
{
    return end.is_set() ? static_cast<std::uint32_t>(end.left_ms() / ms_per_second)
                        : TM_6_INFINITE_LIFETIME;
}

}  // namespace

void ipv6_addresses::open(tm_6_address_callback callback)
{
    static_assert(slot_count == LWIP_IPV6_NUM_ADDRESSES);
    callback_ = callback;
    // All slots are empty here, so this address lands in slot 0.
    add(link_local_address(interface_id.value_or(tcpip_interface_mac(&interface_))),
        subnet_prefix_length, TM_6_MHOME_LINK_LOCAL);
    interface_.lwip.ip6_autoconfig_enabled = true;
    // Makes lwIP solicit routers again, so stateless addresses needn't wait for the next periodic
    // advertisement.
    nd6_restart_netif(&interface_.lwip);
}

void ipv6_addresses::close()
{
    // The link-local address goes last: from it, lwIP reports that the others leave their groups.
    for (std::size_t slot = slot_count; slot-- != 0;) {
        set_state(slot, IP6_ADDR_INVALID);
        slots_[slot].reset();
    }
    nd6_cleanup_netif(&interface_.lwip);
    // Drops events that are still queued, so the callback doesn't hear of addresses after the
    // close.
    interface_.port.reports.cancel(this);
    interface_.has_ipv6_default_route = false;
    choose_default_interface();
}

// --- adding and removing

std::size_t ipv6_addresses::slot_of(const tm_in6_addr &address) const
{
    std::size_t slot = 0;
    while (slot < slot_count && !(slots_[slot] && slots_[slot]->address == address))
        ++slot;
    return slot;
}

// To lwIP it is a static address, which router advertisements leave alone.
void ipv6_addresses::add(const tm_in6_addr &address, unsigned prefix_length,
                         unsigned first_multihome)
{
    std::size_t slot = 0;
    while (slot < slot_count && slots_[slot])
        ++slot;
    // Silently ignores an address that is there already, which lets add_or_update_leased() call
    // this at each renewal.
    if (slot == slot_count || !is_usable(address) || slot_of(address) != slot_count)
        return;
    netif &lwip = interface_.lwip;
    lwip.ip6_addr[slot] = to_lwip(
        {.family = TM_AF_INET6, .ipv6 = address, .scope = tcpip_interface_index(&interface_)});
    lwip.ip6_addr_valid_life[slot] = lwip.ip6_addr_pref_life[slot] = IP6_ADDR_LIFE_STATIC;
    // The tentative state starts lwIP's duplicate detection. lwIP's slot must be filled before
    // track(), which reads the address back from it.
    set_state(slot, IP6_ADDR_TENTATIVE);
    track(slot, prefix_length, first_multihome);
}

// Gives the address the lowest free index of its origin: if the first and third are taken, it gets
// the second. When all four are taken, lwIP's slot is invalidated, or the address would stay in
// use without a record.
bool ipv6_addresses::track(std::size_t slot, unsigned prefix_length, unsigned first_multihome)
{
    tm_in6_addr address = from_lwip(interface_.lwip.ip6_addr[slot]).ipv6;
    unsigned multihome = first_multihome;
    while (find(multihome))
        ++multihome;
    if (multihome >= first_multihome + addresses_of_an_origin || !is_usable(address)) {
        set_state(slot, IP6_ADDR_INVALID);
        return false;
    }
    slots_[slot] = record{multihome, address, prefix_length};
    report(*slots_[slot], TM_6_DEV_ADDR_CONFIG_STARTED);
    return true;
}

void ipv6_addresses::add_manual(const tm_in6_addr &address, unsigned prefix_length)
{
    add(address, prefix_length, TM_6_MHOME_MANUAL);
}

bool ipv6_addresses::add_or_update_leased(const tm_6_boot_entry::leased &leased)
{
    if (!is_open() || tm_is_link_local(leased.address))
        return false;
    // A lifetime of 0 adds nothing, but goes on to end an address that is already leased: its
    // deadline is set to now, for tick() to find.
    if (leased.valid != 0)
        add(leased.address, host_prefix_length, TM_6_MHOME_DHCP);
    std::size_t slot = slot_of(leased.address);
    // The address may also be present as a manual or stateless one, whose lifetimes a lease must
    // not change.
    if (slot == slot_count || !is_leased(*slots_[slot]))
        return false;
    set_lifetime(slots_[slot]->deprecate, leased.preferred);
    set_lifetime(slots_[slot]->expire, leased.valid);
    return leased.valid != 0;
}

void ipv6_addresses::remove_leased()
{
    for (const std::optional<record> &slot : slots_) {
        if (slot && is_leased(*slot))
            remove(*slot);
    }
}

// `removed` must be a tracked address, and is often the slot's own record, so neither the caller
// nor this method may read it after the reset.
void ipv6_addresses::remove(const record &removed)
{
    std::size_t slot = slot_of(removed.address);
    // Without this, follow_slot() would find a live address with no record and track it again as a
    // stateless one.
    set_state(slot, IP6_ADDR_INVALID);
    report(*slots_[slot], TM_6_DEV_ADDR_INVALIDATED);
    slots_[slot].reset();
}

void ipv6_addresses::set_state(std::size_t slot, std::uint8_t state)
{
    netif_ip6_addr_set_state(&interface_.lwip, static_cast<s8_t>(slot), state);
}

// --- questions

auto ipv6_addresses::find(unsigned multihome) const -> const record *
{
    for (const std::optional<record> &slot : slots_) {
        if (slot && slot->multihome == multihome)
            return &*slot;
    }
    return nullptr;
}

// Tentative and duplicated addresses don't count, but deprecated ones still do.
bool ipv6_addresses::owns(const tm_in6_addr &address) const
{
    std::size_t slot = slot_of(address);
    return slot != slot_count && ip6_addr_isvalid(interface_.lwip.ip6_addr_state[slot]);
}

// lwIP counts down the stateless lifetimes itself; the others come from the record's deadlines.
// Manual and link-local addresses never have these set and so show as infinite.
void ipv6_addresses::get_lifetimes(const record &asked, std::uint32_t &preferred,
                                   std::uint32_t &valid) const
{
    const netif &lwip = interface_.lwip;
    std::size_t slot = slot_of(asked.address);
    bool is_stateless = !netif_ip6_addr_isstatic(&lwip, slot);
    preferred = is_stateless ? lwip.ip6_addr_pref_life[slot] : lifetime_of(asked.deprecate);
    valid = is_stateless ? lwip.ip6_addr_valid_life[slot] : lifetime_of(asked.expire);
}

// --- events

void ipv6_addresses::tick()
{
    for (std::size_t slot = 0; slot < slot_count; ++slot) {
        if (!slots_[slot] || !is_leased(*slots_[slot]))
            continue;
        record &leased = *slots_[slot];
        // Only lwIP's state changes here; follow_lwip() below then removes the record and reports
        // it.
        if (leased.expire.expires())
            set_state(slot, IP6_ADDR_INVALID);
        else if (owns(leased.address))
            set_state(slot, lifetime_of(leased.deprecate) == 0 ? IP6_ADDR_DEPRECATED
                                                               : IP6_ADDR_PREFERRED);
    }
    follow_lwip();
}

void ipv6_addresses::follow_lwip()
{
    // is_open() is asked at each step because following slot 0 may remove the link-local record.
    for (std::size_t slot = 0; slot < slot_count && is_open(); ++slot)
        follow_slot(slot);
}

void ipv6_addresses::follow_slot(std::size_t slot)
{
    u8_t state = interface_.lwip.ip6_addr_state[slot];
    if (ip6_addr_isinvalid(state)) {
        if (slots_[slot])
            remove(*slots_[slot]);
        return;
    }
    if (!slots_[slot] && !track(slot, subnet_prefix_length, TM_6_MHOME_STATELESS))
        return;

    record &tracked = *slots_[slot];
    // Copied, since report() overwrites last_event and the comparison at the end needs the earlier
    // one. A new address gives COMPLETE alone; when it is deprecated later, true differs from
    // false and DEPRECATED follows; once preferred again, PREFERRED.
    tm_6_address_event last = tracked.last_event;
    // A failed or duplicate address has had its last word until lwIP's slot becomes invalid.
    if (ip6_addr_istentative(state) || last == TM_6_DEV_ADDR_CONFIG_FAILED ||
        last == TM_6_DEV_ADDR_DUP_DETECTED)
        return;
    bool is_new = last == TM_6_DEV_ADDR_CONFIG_STARTED;
    if (ip6_addr_isduplicated(state)) {
        report(tracked, is_new ? TM_6_DEV_ADDR_CONFIG_FAILED : TM_6_DEV_ADDR_DUP_DETECTED);
        if (is_leased(tracked)) {
            // remove() destroys the record, so the address is saved for decline().
            tm_in6_addr duplicate = tracked.address;
            remove(tracked);
            interface_.dhcp6.decline(duplicate);
        }
        return;
    }
    if (is_new)
        report(tracked, TM_6_DEV_ADDR_CONFIG_COMPLETE);
    bool is_deprecated = ip6_addr_isdeprecated(state);
    if (is_deprecated != (last == TM_6_DEV_ADDR_DEPRECATED))
        report(tracked, is_deprecated ? TM_6_DEV_ADDR_DEPRECATED : TM_6_DEV_ADDR_PREFERRED);
}

// last_event is kept even without a callback, since follow_slot() steers by it. The bound call
// holds copies of the index and address, so it outlives the record.
void ipv6_addresses::report(record &subject, tm_6_address_event event)
{
    subject.last_event = event;
    if (callback_)
        interface_.port.reports.post(
            this,
            std::bind_front(callback_, &interface_, subject.multihome, subject.address, event));
}

void ipv6_addresses::report(tm_6_address_event event)
{
    // A throwaway record, so that no address's last_event changes.
    record none{.multihome = TM_6_MHOME_DHCP};
    report(none, event);
}

}  // namespace tcpip
