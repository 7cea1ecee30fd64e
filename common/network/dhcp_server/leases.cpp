#include "common/network/dhcp_server/leases.h"

#include <algorithm>
#include <utility>

#include "common/network/dhcp_server/dhcp_log.h"
#include "kits/board/entropy.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/address.h"

namespace {

constexpr std::uint32_t offer_s = 20;
constexpr std::uint32_t restart_margin_s = 180;  // added to the time of a lease

std::uint64_t now_s()
{
    return tx_time_get() / TX_TICKS_PER_SECOND;
}

bool is_same_network(std::uint32_t a, std::uint32_t b)
{
    return dhcpd_address_beside(a, 0) == dhcpd_address_beside(b, 0);
}

bool is_held(const dhcpd_lease &entry)
{
    return entry.state == dhcpd_state::offered || entry.state == dhcpd_state::in_use;
}

bool is_held_by(const dhcpd_lease &entry, const dhcpd_client &client)
{
    return is_held(entry) && entry.id == client.id;
}

bool is_expired(const dhcpd_lease &entry)
{
    return is_held(entry) && entry.end_s <= now_s();
}

bool is_reserved_for_another(const dhcpd_lease &entry, const dhcpd_client &client)
{
    return !entry.reserved_for.empty() && entry.reserved_for != client.hw_addr;
}

// The reservation stays.
void dhcpd_clear_entry(dhcpd_lease &entry, dhcpd_state state = dhcpd_state::free)
{
    entry = {.ipAddress = entry.ipAddress, .state = state, .reserved_for = entry.reserved_for};
}

void give(dhcpd_lease &entry, const dhcpd_client &client, dhcpd_state state, std::uint32_t seconds)
{
    entry.id = client.id;
    entry.hw_addr = client.hw_addr;
    entry.hostname = client.hostname;
    entry.state = state;
    entry.end_s = now_s() + seconds;
}

std::optional<std::uint32_t> refuse(const char *why)
{
    DHCPD_DEBUG("%s\n", why);
    return std::nullopt;
}

}  // namespace

bool dhcpd_leases::dhcpd_initDatabase(const dhcpd_info_t &settings)
{
    configData_ = settings;
    if (!is_same_network(settings.serverAddress, settings.startAddress) ||
        settings.numAddresses == 0 || settings.last_host() > 255) {
        DHCPD_DEBUG("ERROR: (%s) Parameters look invalid\n", __func__);
        configData_.numAddresses = 0;
        addressTable_ = {};
        return false;
    }
    for (unsigned host = 0; host < addressTable_.size(); ++host) {
        dhcpd_lease &entry = addressTable_[host];
        std::uint32_t address = dhcpd_address_beside(settings.startAddress, host);
        bool is_given = std::cmp_greater_equal(host, settings.first_host()) &&
                        std::cmp_less_equal(host, settings.last_host()) && !is_never_given(address);
        if (!is_given || !is_held(entry) || entry.ipAddress != address)
            entry = {.ipAddress = address,
                     .state = is_given ? dhcpd_state::free : dhcpd_state::forbidden};
    }
    return true;
}

void dhcpd_leases::load_reservations(std::span<const dhcpd_reservation_t> reservations)
{
    for (dhcpd_lease &entry : pool())
        entry.reserved_for.clear();
    for (const dhcpd_reservation_t &each : reservations) {
        dhcpd_lease *entry = find(dhcpd_address_beside(configData_.startAddress, each.ip_index));
        if (entry && each.ip_index != 0)
            entry->reserved_for = as_text(each.hw_addr());
    }
}

std::span<dhcpd_lease> dhcpd_leases::pool()
{
    return std::span{addressTable_}.subspan(configData_.first_host(), configData_.numAddresses);
}

dhcpd_lease *dhcpd_leases::find(std::uint32_t address)
{
    auto entry = std::ranges::find(pool(), address, &dhcpd_lease::ipAddress);
    return entry == pool().end() ? nullptr : &*entry;
}

bool dhcpd_leases::is_never_given(std::uint32_t address) const
{
    std::uint32_t host = address >> 24;
    return address == configData_.serverAddress || address == configData_.gateway || host == 0 ||
           host == 255;
}

// --- addresses to offer

std::optional<std::uint32_t> dhcpd_leases::find_reserved(const dhcpd_client &client)
{
    for (dhcpd_lease &entry : pool()) {
        if (entry.reserved_for != client.hw_addr || entry.state == dhcpd_state::forbidden)
            continue;
        if (is_expired(entry))
            dhcpd_clear_entry(entry);
        if (!is_held(entry) || is_held_by(entry, client))
            return entry.ipAddress;
    }
    return std::nullopt;
}

std::optional<std::uint32_t> dhcpd_leases::find_client(const dhcpd_client &client)
{
    for (dhcpd_lease &entry : pool()) {
        if (is_held_by(entry, client) && !is_reserved_for_another(entry, client))
            return entry.ipAddress;
        if (is_expired(entry))
            dhcpd_clear_entry(entry);
    }
    return std::nullopt;
}

std::optional<std::uint32_t> dhcpd_leases::find_free_address()
{
    for (dhcpd_lease &entry : pool()) {
        if (entry.state == dhcpd_state::offered && is_expired(entry))
            dhcpd_clear_entry(entry);
        if (entry.state == dhcpd_state::free && entry.reserved_for.empty())
            return entry.ipAddress;
    }
    std::size_t start = board_random_word() % pool().size();
    auto take_over = [&](auto can_be_taken) -> std::optional<std::uint32_t> {
        for (std::size_t i = 0; i < pool().size(); ++i) {
            dhcpd_lease &entry = pool()[(start + i) % pool().size()];
            if (can_be_taken(entry) && entry.reserved_for.empty()) {
                dhcpd_clear_entry(entry);
                return entry.ipAddress;
            }
        }
        return std::nullopt;
    };
    std::optional<std::uint32_t> address = take_over([](const dhcpd_lease &entry) {
        return entry.state == dhcpd_state::offered || is_expired(entry);
    });
    return address ? address : take_over([this](const dhcpd_lease &entry) {
        return entry.state == dhcpd_state::forbidden && !is_never_given(entry.ipAddress);
    });
}

void dhcpd_leases::markAddressAsOffered(std::uint32_t address, const dhcpd_client &client)
{
    dhcpd_lease *entry = find(address);
    if (entry && entry->state == dhcpd_state::free)
        give(*entry, client, dhcpd_state::offered, offer_s);
}

// --- leases

std::uint32_t dhcpd_leases::begin_lease(dhcpd_lease &entry, const dhcpd_client &client) const
{
    give(entry, client, dhcpd_state::in_use, configData_.leaseTimeSecs);
    return configData_.leaseTimeSecs;
}

// Clients may still have leases from before the printer's restart.
bool dhcpd_leases::is_restart_grace() const
{
    return now_s() < std::uint64_t{configData_.leaseTimeSecs} + restart_margin_s;
}

std::optional<std::uint32_t> dhcpd_leases::assign(std::uint32_t address, const dhcpd_client &client)
{
    dhcpd_lease *entry = find(address);
    if (!entry)
        return refuse("dhcpd_assign: Outside of assignment range");
    if (entry->state == dhcpd_state::forbidden || is_reserved_for_another(*entry, client))
        return refuse("dhcpd_assign: Address forbidden");
    if (is_held(*entry) && !is_held_by(*entry, client))
        return refuse(entry->state == dhcpd_state::offered
                          ? "dhcpd_assign: Address offered to another client"
                          : "dhcpd_assign: Address in use by another client");
    return begin_lease(*entry, client);
}

std::optional<std::uint32_t> dhcpd_leases::extend(std::uint32_t address, const dhcpd_client &client)
{
    dhcpd_lease *entry = find(address);
    if (entry && (entry->state == dhcpd_state::in_use ||
                  (entry->state == dhcpd_state::free && is_restart_grace())))
        return assign(address, client);
    return refuse("Address not in use and we can't give it to them!");
}

std::optional<std::uint32_t> dhcpd_leases::check(std::uint32_t address, const dhcpd_client &client)
{
    dhcpd_lease *entry = find(address);
    if (entry && entry->state == dhcpd_state::free && is_restart_grace())
        return assign(address, client);
    if (entry && is_expired(*entry))
        dhcpd_clear_entry(*entry);
    if (entry && entry->state == dhcpd_state::in_use && is_held_by(*entry, client))
        return static_cast<std::uint32_t>(entry->end_s - now_s());
    return refuse("dhcpd_check:Must not have found any records!");
}

void dhcpd_leases::release(std::uint32_t address, const dhcpd_client &client)
{
    dhcpd_lease *entry = find(address);
    if (entry && entry->state == dhcpd_state::in_use && is_held_by(*entry, client))
        dhcpd_clear_entry(*entry);
}

void dhcpd_leases::drop_offers(const dhcpd_client &client)
{
    for (dhcpd_lease &entry : pool()) {
        if (entry.state == dhcpd_state::offered && is_held_by(entry, client))
            dhcpd_clear_entry(entry);
    }
}

void dhcpd_leases::markAddressAsForbidden(std::uint32_t address)
{
    if (dhcpd_lease *entry = find(address))
        dhcpd_clear_entry(*entry, dhcpd_state::forbidden);
}

void dhcpd_leases::for_each_lease(const std::function<void(const dhcpd_lease &)> &visit) const
{
    for (const dhcpd_lease &entry : addressTable_) {
        if (is_held(entry))
            visit(entry);
    }
}
