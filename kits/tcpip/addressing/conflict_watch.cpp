#include "kits/tcpip/addressing/conflict_watch.h"

#include "kits/tcpip/ethernet/wire.h"
#include "kits/tcpip/stack/interfaces.h"

namespace tcpip {

bool is_in_arp_cache(tm_interface &interface, std::uint32_t address)
{
    ip4_addr_t wanted{address};
    eth_addr *mac;
    const ip4_addr_t *found;
    return etharp_find_addr(&interface.lwip, &wanted, &mac, &found) >= 0;
}

int conflict_watch::watch(std::uint32_t address, tm_collision_callback callback)
{
    if (address == 0 || !callback)
        return TM_EINVAL;
    if (is_in_arp_cache(interface_, address))
        return TM_EADDRINUSE;
    return watches_.emplace(address, callback).second ? TM_ENOERROR : TM_EALREADY;
}

int conflict_watch::cancel(std::uint32_t address)
{
    auto watched = watches_.find(address);
    if (watched == watches_.end())
        return TM_ENOENT;
    interface_.port.reports.cancel(&watched->second);
    watches_.erase(watched);
    probes_.erase(address);
    return TM_ENOERROR;
}

void conflict_watch::stop()
{
    while (!watches_.empty())
        cancel(watches_.begin()->first);
    probes_.clear();
}

int conflict_watch::start_probes(std::uint32_t address, unsigned count, std::uint32_t interval_ms,
                                 std::uint32_t total_ms)
{
    if (!tcpip_interface_is_open(&interface_))
        return TM_ENETDOWN;
    if (address == 0 || count == 0)
        return TM_EINVAL;
    if (address != ipv4_address_of(interface_) && !watches_.contains(address))
        return TM_ENOENT;
    probes &running = probes_[address];
    running = {.left = count, .interval_ms = interval_ms};
    running.end.set_in(total_ms);
    send_probe(address, running);
    return TM_ENOERROR;
}

void conflict_watch::send_probe(std::uint32_t address, probes &running)
{
    send_arp_request(interface_, address == ipv4_address_of(interface_) ? address : 0, address);
    if (--running.left != 0)
        running.next.set_in(running.interval_ms);
}

void conflict_watch::inspect(std::uint32_t sender, std::uint32_t target)
{
    // Two stations that probe for the same address at once both give it up.
    bool is_rival_probe =
        sender == 0 && probes_.contains(target) && target != ipv4_address_of(interface_);
    std::uint32_t claimed = is_rival_probe ? target : sender;
    probes_.erase(claimed);
    report(claimed, TM_EADDRINUSE);
}

void conflict_watch::tick()
{
    for (auto entry = probes_.begin(); entry != probes_.end();) {
        auto &[address, running] = *entry;
        if (running.end.expires()) {
            report(address, TM_ENOERROR);
            entry = probes_.erase(entry);
            continue;
        }
        if (running.next.expires())
            send_probe(address, running);
        ++entry;
    }
}

void conflict_watch::report(std::uint32_t address, int result)
{
    auto watched = watches_.find(address);
    if (watched != watches_.end())
        interface_.port.reports.post(
            &watched->second, std::bind_front(watched->second, &interface_, address, result));
}

}  // namespace tcpip
