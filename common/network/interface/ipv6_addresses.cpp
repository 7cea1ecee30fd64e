// ipv6_addresses.cpp: the records of an interface's IPv6 addresses, which follow the stack's
// events.
//
// Neighbours cause these events, and the address may be gone again by the time one arrives. So an
// event that doesn't fit its record is ignored.
#include <algorithm>
#include <iterator>

#include "common/devices/asic/power/asic_pwr.h"
#include "common/network/interface/ipv6_config.h"

namespace {

using address_record = net_iface_ipv6_addr_t;

// Routers and DHCPv6 servers have this long to provide an address.
constexpr std::uint32_t global_stage_ms = 20'000;

// By tm_6_address_event, which begins with 1.
constexpr const char *event_names[] = {
    "",
    "TM_6_DEV_ADDR_CONFIG_STARTED",
    "TM_6_DEV_ADDR_CONFIG_FAILED",
    "TM_6_DEV_ADDR_CONFIG_COMPLETE",
    "TM_6_DEV_ADDR_DUP_DETECTED",
    "TM_6_DEV_ADDR_DEPRECATED",
    "TM_6_DEV_ADDR_PREFERRED",
    "TM_6_DEV_ADDR_INVALIDATED",
    "TM_6_DEV_ADDR_ALL_RELEASED",
    "TM_6_DEV_ADDR_ALL_DECLINED",
};

net_iface_ipv6_method ipv6_multihome_config_method(unsigned multihome_idx)
{
    if (multihome_idx >= TM_6_MHOME_DHCP)
        return NET_IFACE_IPV6_CONFIGURED_DHCPV6;
    if (multihome_idx >= TM_6_MHOME_STATELESS)
        return NET_IFACE_IPV6_CONFIGURED_STATELESS;
    return multihome_idx == TM_6_MHOME_LINK_LOCAL ? NET_IFACE_IPV6_CONFIGURED_LINKLOCAL
                                                  : NET_IFACE_IPV6_CONFIGURED_MANUAL;
}

unsigned multihome_of(const net_iface_ctxt &iface, const address_record &record)
{
    return static_cast<unsigned>(&record - iface.addr_map.data());
}

// The automatic link-local address, without which IPv6 closes. Other link-local addresses (a
// static one, say) are only left out of the preferred list.
bool is_own_link_local(const address_record &record)
{
    return record.config_method == NET_IFACE_IPV6_CONFIGURED_LINKLOCAL;
}

void log_address(const net_iface_ctxt &iface, const char *format, const address_record &record)
{
    NET_LOG(LOG_NOTICE, format, inet_addr_to_text(record.address.addr).c_str(), iface.name());
}

// Every interface has a link-local address, and few users need it.
void log_new_address(const net_iface_ctxt &iface, const address_record &record)
{
    constexpr const char *format = "NET: got IPv6 addr %s on %s\n";
    if (is_own_link_local(record))
        net_log_step(format, inet_addr_to_text(record.address.addr).c_str(), iface.name());
    else
        log_address(iface, format, record);
}

// --- the preferred list

// Returns whether the record was listed.
bool ipv6_addr_list_remove(net_iface_ctxt &iface, const address_record &record)
{
    for (address_record **link = &iface.ipv6_preferred_addr; *link; link = &(*link)->next) {
        if (*link == &record) {
            *link = record.next;
            return true;
        }
    }
    return false;
}

// Preferred addresses come before deprecated ones, and these before duplicates. Among equals the
// longer lifetime comes first, but an infinite one last: it counts as -1.
void ipv6_addr_list_insert(net_iface_ctxt &iface, address_record &record)
{
    if (tm_is_link_local(record.address.addr))
        return;
    auto ranks_lower = [&](const address_record &listed) {
        if (listed.state != record.state)
            return listed.state > record.state;
        return listed.remaining(listed.preferred) < record.remaining(record.preferred);
    };
    address_record **link = &iface.ipv6_preferred_addr;
    while (*link && !ranks_lower(**link))
        link = &(*link)->next;
    record.next = *link;
    *link = &record;
}

// Returns whether the record was listed.
bool forget(net_iface_ctxt &iface, address_record &record)
{
    bool was_listed = ipv6_addr_list_remove(iface, record);
    record = {};
    return was_listed;
}

void read_lifetimes(const net_iface_ctxt &iface, address_record &record)
{
    record.timestamp = asic_pwr_get_system_ticks();
    net_iface_check(iface, "tf6GetAddrLifetimes",
                    tf6GetAddrLifetimes(iface.treck_interface, multihome_of(iface, record),
                                        &record.preferred, &record.valid),
                    TM_ENOENT);
}

// --- the events

void start(net_iface_ctxt &iface, address_record &record, const tm_in6_addr &address)
{
    if (record.is_taken)
        NET_LOG(LOG_ERR,
                "[net]addr_map[%d]=0x%x,signature=%d,state=%d,config_method=%d,preferred=%d,"
                "valid=%d\n",
                multihome_of(iface, record), &record, record.is_taken, record.state,
                record.config_method, record.preferred, record.valid);
    forget(iface, record);
    record.is_taken = true;
    record.address.addr = address;
    record.config_method = ipv6_multihome_config_method(multihome_of(iface, record));
}

void fail_detection(net_iface_ctxt &iface, address_record &record)
{
    log_address(iface, "NET: DAD failed for IPv6 addr %s on %s\n", record);
    ipv6_addr_list_remove(iface, record);
    record.state = NET_IFACE_IPV6_CONFIG_FAILED;
    if (is_own_link_local(record)) {
        iface.ipv6_flags |= ipv6_local_in_use;
        net_iface_send_msg(NET_IFACE_MSG_IPV6_CONFIG_FAILED, iface);
    }
}

void complete(net_iface_ctxt &iface, address_record &record)
{
    unsigned prefix_len;
    int result = tfNgGetPrefixLen(iface.treck_interface, multihome_of(iface, record), &prefix_len);
    net_iface_check(iface, "tfNgGetPrefixLen", result, TM_ENOENT);
    if (result != TM_ENOERROR || record.state != NET_IFACE_IPV6_CONFIG_STARTED)
        return;
    record.address.prefix_len = static_cast<std::uint8_t>(prefix_len);
    record.state = NET_IFACE_IPV6_CONFIG_COMPLETE;
    read_lifetimes(iface, record);
    log_new_address(iface, record);
    result = tf6RtAddRoute(iface.treck_interface);
    NET_LOG(LOG_DEBUG, "  tf6RtAddRoute for all ipv6 packet 0x%x\n", result);

    ipv6_addr_list_insert(iface, record);
    if (iface.ipv6_preferred_addr)
        iface.ipv6_flags &= ~(ipv6_global_timed_out | ipv6_global_lost);
    if (is_own_link_local(record) && iface.ipv6_cfg_state == IPV6_CONFIGURING) {
        net_timer_restart_ms(iface.timer_hndl_v6autoconf, global_stage_ms,
                             net_iface_msg_timer_func<NET_IFACE_MSG_IPV6_GLOBAL_CFG_COMPLETE>,
                             &iface);
        net_iface_send_msg(NET_IFACE_MSG_IPV6_LOCAL_CFG_COMPLETE, iface);
    }
}

void change_state(net_iface_ctxt &iface, address_record &record, net_iface_ipv6_addr_state state,
                  const char *log_format)
{
    if (!record.is_usable())
        return;
    log_address(iface, log_format, record);
    ipv6_addr_list_remove(iface, record);
    record.state = state;
    read_lifetimes(iface, record);
    ipv6_addr_list_insert(iface, record);
}

void invalidate(net_iface_ctxt &iface, address_record &record)
{
    log_address(iface, "NET: invalidating IPv6 addr %s on %s\n", record);
    if (forget(iface, record) && !iface.ipv6_preferred_addr)
        iface.ipv6_flags |= ipv6_global_lost;
}

void follow(net_iface_ctxt &iface, address_record &record, tm_6_address_event event)
{
    switch (event) {
    case TM_6_DEV_ADDR_CONFIG_FAILED:
        return fail_detection(iface, record);
    case TM_6_DEV_ADDR_CONFIG_COMPLETE:
        return complete(iface, record);
    case TM_6_DEV_ADDR_DUP_DETECTED:
        return change_state(iface, record, NET_IFACE_IPV6_CONFIG_DUPLICATE,
                            "NET: duplicate detected for IPv6 addr %s on %s\n");
    case TM_6_DEV_ADDR_DEPRECATED:
        return change_state(iface, record, NET_IFACE_IPV6_CONFIG_DEPRECATED,
                            "NET: deprecating IPv6 addr %s on %s\n");
    case TM_6_DEV_ADDR_PREFERRED:
        return change_state(iface, record, NET_IFACE_IPV6_CONFIG_COMPLETE,
                            "NET: restoring IPv6 addr %s on %s\n");
    default:  // TM_6_DEV_ADDR_INVALIDATED
        return invalidate(iface, record);
    }
}

}  // namespace

std::int32_t net_iface_ipv6_addr_t::remaining(std::uint32_t lifetime) const
{
    if (lifetime == TM_6_INFINITE_LIFETIME)
        return NET_IFACE_INFINITE;
    std::uint32_t elapsed = (asic_pwr_get_system_ticks() - timestamp) / TX_TICKS_PER_SECOND;
    return static_cast<std::int32_t>(
        std::min<std::uint32_t>(lifetime - std::min(lifetime, elapsed), INT32_MAX));
}

void ipv6_addr_notify_func(tm_interface *interface, unsigned multihome_idx,
                           const tm_in6_addr &address, tm_6_address_event event)
{
    DBG_ASSERT(event >= TM_6_DEV_ADDR_CONFIG_STARTED && event < std::size(event_names));
    net_iface_ctxt &iface = net_iface_from_treck_interface(interface);
    mutex_guard guard{iface.lock};
    NET_LOG(LOG_DEBUG, "NET: ipv6_addr_notify_func got event %s on %s\n", event_names[event],
            iface.name());
    if (iface.ipv6_cfg_state < IPV6_CONFIGURING) {
        NET_LOG(LOG_DEBUG, "NET: interface %s closing - discarding the event\n", iface.name());
        return;
    }
    if (event == TM_6_DEV_ADDR_ALL_RELEASED)
        return;
    if (event == TM_6_DEV_ADDR_ALL_DECLINED) {
        net_iface_send_msg(NET_IFACE_MSG_IPV6_CONFIG_RETRY, iface);
        return;
    }

    DBG_ASSERT(multihome_idx < TM_6_MAX_LOCAL_MHOME);
    address_record &record = iface.addr_map[multihome_idx];
    if (event == TM_6_DEV_ADDR_CONFIG_STARTED)
        start(iface, record, address);
    else if (record.is_taken)
        follow(iface, record, event);
    else
        NET_LOG(LOG_DEBUG, "NET: internal IPv6 address is NULL on %s(%d)\n", iface.name(),
                multihome_idx);
}

void ipv6_addr_update_lifetimes(net_iface_ctxt &iface, unsigned first_multihome_idx)
{
    for (address_record &record : std::span{iface.addr_map}.subspan(first_multihome_idx)) {
        if (record.is_usable())
            read_lifetimes(iface, record);
    }
}

void ipv6_addr_forget(net_iface_ctxt &iface, unsigned first_multihome_idx)
{
    for (address_record &record : std::span{iface.addr_map}.subspan(first_multihome_idx))
        forget(iface, record);
}
