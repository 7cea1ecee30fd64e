// net_iface_status.cpp: what an interface is doing, and the addresses in use.
#include <algorithm>

#include "common/network/interface/net_iface_ctxt.h"
#include "common/system/platform/platform.h"

namespace {

// Bounds `which` in net_iface_get_dhcpv4_dns_addr(), so it has to match the two entries dns[0] and
// dns[1] that are read from a lease there.
constexpr unsigned dns_servers = 2;
constexpr int sta_not_configured = 255;

using optional_address = std::optional<std::uint32_t>;

// Gives the bit itself rather than 1, so that the results can be joined with `|` into one status
// word.
std::uint32_t bit_if(bool condition, net_iface_status_bit bit)
{
    return condition ? std::uint32_t{bit} : 0;
}

// Several bits can be set for one state. IPV6_LOCAL_CONFIGURED gives both IPV6_CONFIGURING and
// IPV6_LOCAL_CONFIGURED, because the global address is still awaited, and IPV6_GLOBAL_CONFIGURED
// gives the local and the global bit. The `>=` relies on the order of the enumerators: a state
// added after IPV6_LOCAL_CONFIGURED would count as having a local address.
std::uint32_t configuration_status(const net_iface_ctxt &iface)
{
    net_iface_ipv6_state ipv6 = iface.ipv6_cfg_state;
    return bit_if(iface.ipv4_cfg_state == IPV4_CONFIGURING, NET_IFACE_STATUS_IPV4_CONFIGURING) |
           bit_if(iface.ipv4_cfg_state == IPV4_CONFIGURED, NET_IFACE_STATUS_IPV4_CONFIGURED) |
           bit_if(iface.ipv4_flags & ipv4_addr_in_use, NET_IFACE_STATUS_IPV4_ADDR_IN_USE) |
           bit_if(iface.ipv4_flags & ipv4_addr_invalid, NET_IFACE_STATUS_IPV4_ADDR_INVALID) |
           bit_if(iface.ipv4_flags & ipv4_timed_out, NET_IFACE_STATUS_IPV4_TIMED_OUT) |
           bit_if(ipv6 == IPV6_CONFIGURING || ipv6 == IPV6_LOCAL_CONFIGURED,
                  NET_IFACE_STATUS_IPV6_CONFIGURING) |
           bit_if(ipv6 >= IPV6_LOCAL_CONFIGURED, NET_IFACE_STATUS_IPV6_LOCAL_CONFIGURED) |
           bit_if(ipv6 == IPV6_GLOBAL_CONFIGURED, NET_IFACE_STATUS_IPV6_GLOBAL_CONFIGURED) |
           bit_if(iface.ipv6_flags & ipv6_global_timed_out,
                  NET_IFACE_STATUS_IPV6_GLOBAL_TIMED_OUT) |
           bit_if(iface.ipv6_flags & ipv6_global_lost, NET_IFACE_STATUS_IPV6_GLOBAL_LOST) |
           bit_if(iface.ipv6_flags & ipv6_local_in_use, NET_IFACE_STATUS_IPV6_LOCAL_IN_USE);
}

// Builds the status in layers: 0 before the start, then the started, link and enabled bits, and
// the configuration bits on top of them.
std::uint32_t status_of(net_iface_ctxt &iface)
{
    // Held until the return, so that the state, the configuration and the flags belong to the same
    // moment. configuration_status() takes no lock itself and relies on this one.
    mutex_guard guard{iface.lock};
    if (iface.state == NET_IFACE_STATE_NOT_STARTED)
        return 0;
    // Takes the lock of the settings while iface.lock is held. Code that holds the settings' lock
    // must therefore not wait for iface.lock.
    net_iface_perm_vars_t vars = net_iface_vars(iface);
    bool link_up = net_link_is_up(iface.link_handle);
    return NET_IFACE_STATUS_STARTED | bit_if(link_up, NET_IFACE_STATUS_LINK_UP) |
           bit_if(vars.ipv4_enabled, NET_IFACE_STATUS_IPV4_ENABLED) |
           bit_if(vars.ipv6_enabled, NET_IFACE_STATUS_IPV6_ENABLED) |
           (link_up && iface.is_opening_or_open() ? configuration_status(iface) : 0);
}

// The stack's value, while it has an address. A network may have no gateway.
int get_ipv4_value(unsigned index, int (*from_stack)(const tm_interface *, std::uint32_t *),
                   std::uint32_t *value)
{
    // The result has three forms: an address, 0 for "none", and an empty optional for a failure.
    // TM_ENOENT counts as success, and `obtained` is then still 0 unless the stack wrote to it,
    // which is how an absent gateway reads as 0.0.0.0.
    return net_iface_query(index, value, [=](const net_iface_ctxt &iface) -> optional_address {
        std::uint32_t obtained = 0;
        // This 0 becomes an optional that holds 0, not an empty one, so an interface without an
        // address isn't reported as a failure.
        if (iface.ipv4_cfg_state != IPV4_CONFIGURED)
            return 0;
        int result = from_stack(iface.treck_interface, &obtained);
        return result == TM_ENOERROR || result == TM_ENOENT ? obtained : optional_address{};
    });
}

// Chooses the source by how the address was obtained. A static or BOOTP configuration uses the
// stored server, a DHCP lease uses its own first server, and without a lease the result is 0.
std::uint32_t wins_server_of(const net_iface_ctxt &iface)
{
    net_iface_perm_vars_t vars = net_iface_vars(iface);
    NET_LOG(LOG_DEBUG, "net_iface_get_var_ipv4_wins_addr: method = %d ,options = %d \n",
            vars.ipv4_config_method, vars.ipv4_config_options);
    if (vars.is_static() || net_iface_lease(iface, NET_IFACE_IPV4_CONFIGURED_BOOTP))
        return vars.ipv4_wins_addr;
    auto lease = net_iface_lease(iface, NET_IFACE_IPV4_CONFIGURED_DHCP);
    return lease ? lease->wins[0] : 0;
}

// --- IPv6

bool is_handle_of(const net_iface_ctxt &iface, net_iface_ipv6_handle handle)
{
    // The handle is only compared with the addresses of this interface's records and never
    // dereferenced, so a null handle, or one from another interface, simply matches nothing. A
    // record that is no longer usable is refused too.
    return std::ranges::any_of(iface.addr_map, [=](const net_iface_ipv6_addr_t &record) {
        return &record == handle && record.is_usable();
    });
}

// `pick` gives a record, null for none, or nothing for a failure.
template <typename Pick>
int get_ipv6_addr(unsigned index, net_ipv6_addr *ipv6_addr, net_iface_ipv6_handle *addr_hndl,
                  Pick pick)
{
    // Stays null if `pick` isn't called or fails, so that the caller never gets an indeterminate
    // handle.
    net_iface_ipv6_handle handle = nullptr;
    int result = net_iface_query(index, ipv6_addr,
                                 [&](net_iface_ctxt &iface) -> std::optional<net_ipv6_addr> {
                                     // Covers the choice of the record as well as the copying of
                                     // its address, since the record could change between the two.
                                     mutex_guard guard{iface.lock};
                                     std::optional<net_iface_ipv6_handle> picked = pick(iface);
                                     if (!picked)
                                         return std::nullopt;
                                     handle = *picked;
                                     // An empty choice is a success with a zero address. Callers
                                     // tell it from a failure by the result, not by the handle,
                                     // which is null in both cases.
                                     return handle ? handle->address : net_ipv6_addr{};
                                 });
    // The handle is optional: net_iface_get_ipv6_device_url() asks for the address alone.
    if (addr_hndl)
        *addr_hndl = handle;
    return result;
}

}  // namespace

// --- status

int net_iface_get_status(unsigned index, std::uint32_t *status)
{
    return net_iface_query(index, status, status_of);
}

bool net_iface_is_link_up(unsigned index)
{
    // An unknown index reads as a link that is down, as this function has no result code to report
    // it with.
    const net_iface_ctxt *iface = net_iface_get_by_index(index);
    return iface && net_link_is_up(iface->link_handle);
}

bool net_iface_network_available()
{
    bool has_wlan;
    net_link_config_get_wlan_enabled(&has_wlan);
    const net_iface_ctxt *main = net_iface_get_by_enum(net_iface_main_slot);
    // An enabled WLAN is enough, whether or not it is connected. Otherwise the main interface must
    // be fully open; one that is still opening doesn't count.
    return has_wlan || (main && main->state == NET_IFACE_STATE_INTERFACE_OPEN);
}

int net_iface_get_ipv4_configured(unsigned index, bool *configured)
{
    return net_iface_query(index, configured,
                           [](auto &iface) { return iface.ipv4_cfg_state == IPV4_CONFIGURED; });
}

int net_iface_get_ipv6_local_configured(unsigned index, bool *configured)
{
    return net_iface_query(index, configured, [](auto &iface) {
        // The comparison includes IPV6_GLOBAL_CONFIGURED, so this stays true once a global address
        // has been added to the local one.
        return iface.ipv6_cfg_state >= IPV6_LOCAL_CONFIGURED;
    });
}

int net_iface_get_ipv6_global_configured(unsigned index, bool *configured)
{
    return net_iface_query(index, configured, [](auto &iface) {
        return iface.ipv6_cfg_state == IPV6_GLOBAL_CONFIGURED;
    });
}

int net_iface_sta_ipv4_status()
{
    bool configured;
    net_iface_get_ipv4_configured(net_iface_main_index(), &configured);
    return configured ? 0 : sta_not_configured;
}

int net_iface_get_link_index(unsigned index, unsigned *link_index)
{
    return net_iface_query(index, link_index,
                           [](auto &iface) { return net_link_get_active_link(iface.link_handle); });
}

// The first link's address is the machine's, and so is known before the network has started.
int net_iface_get_phys_addr(std::uint8_t *phys_addr, std::uint8_t count)
{
    // A null buffer is accepted only together with a count of 0, for which the fill and the copy
    // below do nothing.
    DBG_ASSERT(NULL != phys_addr || count == 0);
    // Bytes beyond the address are left zero. With a count of 8 and an address of 6 bytes, the
    // last two are 0; with a count of 4, only the first four bytes of the address are given.
    std::fill_n(phys_addr, count, 0);
    const std::uint8_t *address;
    plat_get_mac_address(&address);
    std::copy_n(address, std::min<std::size_t>(count, sizeof(net_mac_address)), phys_addr);
    return NET_IFACE_OK;
}

int net_iface_get_link_phys_addr(unsigned link_index, std::uint8_t *phys_addr, std::size_t count)
{
    return net_link_get_phys_addr(link_index, phys_addr, count);
}

// --- IPv4

std::int32_t net_iface_ctxt::ipv4_lease_remaining() const
{
    // Tested first, because the marker for an endless lease isn't a duration to calculate with.
    if (ipv4_lease_length == TM_INFINITE_LEASE)
        return NET_IFACE_INFINITE;
    // Limited to the length of the lease, so that an expired one gives 0 instead of wrapping
    // around. The times are in milliseconds and the result is rounded down: of 3600000 ms with
    // 600500 ms elapsed, 2999500 ms remain, which gives 2999 seconds.
    std::uint32_t elapsed = std::min(tcpip_time_ms() - ipv4_lease_start, ipv4_lease_length);
    return static_cast<std::int32_t>((ipv4_lease_length - elapsed) / 1000);
}

// Gives the lease only if the interface is configured, and by the method asked for. Any method
// other than DHCP is looked up as BOOTP, so pass only these two.
std::optional<tm_boot_entry> net_iface_lease(const net_iface_ctxt &iface,
                                             net_iface_ipv4_method method)
{
    if (iface.ipv4_cfg_state != IPV4_CONFIGURED || iface.ipv4_pending_config != method)
        return std::nullopt;
    return method == NET_IFACE_IPV4_CONFIGURED_DHCP
               ? tfDhcpUserGetBootEntry(iface.treck_interface)
               : tfBootpUserGetBootEntry(iface.treck_interface);
}

int net_iface_get_ipv4_addr(unsigned index, std::uint32_t *ipv4_addr)
{
    return get_ipv4_value(index, tfGetIpAddress, ipv4_addr);
}

int net_iface_get_ipv4_subnet_mask(unsigned index, std::uint32_t *mask)
{
    return get_ipv4_value(index, tfGetNetMask, mask);
}

int net_iface_get_ipv4_gateway(unsigned index, std::uint32_t *ipv4_addr)
{
    return get_ipv4_value(index, tfGetDefaultGateway, ipv4_addr);
}

// Gives the server in use, despite the `var` in its name. The stored one comes from
// net_iface_get_manual_ipv4_wins_addr().
int net_iface_get_var_ipv4_wins_addr(unsigned index, std::uint32_t *ipv4_addr)
{
    return net_iface_query(index, ipv4_addr, wins_server_of);
}

int net_iface_get_ipv4_dns_origin(unsigned index, net_iface_origin *origin)
{
    return net_iface_query(index, origin, [](auto &iface) {
        // Follows the setting, not the lease, so an interface that isn't static reports DHCPv4
        // even before it has a lease.
        return net_iface_vars(iface).is_static() ? NET_IFACE_ORIGIN_MANUAL
                                                 : NET_IFACE_ORIGIN_DHCPV4;
    });
}

int net_iface_get_ipv4_dns_addr(unsigned index, unsigned which, std::uint32_t *ipv4_addr)
{
    net_iface_origin origin;
    net_iface_get_ipv4_dns_origin(index, &origin);
    return origin == NET_IFACE_ORIGIN_MANUAL
               ? net_iface_get_var_ipv4_dns_addr(index, which, ipv4_addr)
               : net_iface_get_dhcpv4_dns_addr(index, which, ipv4_addr);
}

int net_iface_get_dhcpv4_dns_addr(unsigned index, unsigned which, std::uint32_t *ipv4_addr)
{
    *ipv4_addr = 0;
    // The output has been cleared by now, so the caller finds 0 there in this case too.
    if (which >= dns_servers)
        return NET_IFACE_OUT_OF_RANGE;
    return net_iface_query(index, ipv4_addr, [=](auto &iface) {
        auto lease = net_iface_lease(iface, NET_IFACE_IPV4_CONFIGURED_DHCP);
        // Fails only if the lease names no server at all. If it has just the first one, asking for
        // number 1 succeeds and gives 0.
        return lease && (lease->dns[0] || lease->dns[1]) ? lease->dns[which] : optional_address{};
    });
}

int net_iface_get_ipv4_boot_server_addr(unsigned index, std::uint32_t *ipv4_addr)
{
    return net_iface_query(index, ipv4_addr, [](auto &iface) {
        // An interface has been configured by one method, so at most one of the two lookups gives
        // a lease. With a static address neither does, and the result is 0.
        auto lease = net_iface_lease(iface, NET_IFACE_IPV4_CONFIGURED_DHCP);
        if (!lease)
            lease = net_iface_lease(iface, NET_IFACE_IPV4_CONFIGURED_BOOTP);
        return lease ? lease->server : 0;
    });
}

int net_iface_get_ipv4_lease_remaining(unsigned index, std::int32_t *seconds)
{
    return net_iface_query(index, seconds,
                           [](auto &iface) { return iface.ipv4_lease_remaining(); });
}

int net_iface_get_ipv4_device_url(unsigned index, char *url, std::size_t size)
{
    return net_iface_query_text(index, url, size, [=](auto &) {
        std::uint32_t address;
        // While there is no address this gives 0, and the URL is made from that; unlike the IPv6
        // variant, it isn't left empty.
        net_iface_get_ipv4_addr(index, &address);
        return "http://" + inet_addr_to_text(address);
    });
}

// --- IPv6

int net_iface_get_ipv6_link_local_addr(unsigned index, net_ipv6_addr *ipv6_addr,
                                       net_iface_ipv6_handle *addr_hndl)
{
    return get_ipv6_addr(index, ipv6_addr, addr_hndl, [](const net_iface_ctxt &iface) {
        // The link-local address has a fixed place in the map, so no search is needed. If it isn't
        // usable, the null record makes the result a zero address and not a failure.
        net_iface_ipv6_handle record = &iface.addr_map[TM_6_MHOME_LINK_LOCAL];
        return record->is_usable() ? record : nullptr;
    });
}

int net_iface_get_ipv6_preferred_addr(unsigned index, net_ipv6_addr *ipv6_addr,
                                      net_iface_ipv6_handle *addr_hndl)
{
    return get_ipv6_addr(index, ipv6_addr, addr_hndl,
                         [](const net_iface_ctxt &iface) { return iface.ipv6_preferred_addr; });
}

// Steps through the list that begins with the handle from net_iface_get_ipv6_preferred_addr(). The
// end is a success with a null handle. A `previous` that has become unusable meanwhile, or is
// null, is a failure, and the caller has to begin again.
int net_iface_get_ipv6_next_preferred_addr(unsigned index, net_ipv6_addr *ipv6_addr,
                                           net_iface_ipv6_handle *addr_hndl,
                                           net_iface_ipv6_handle previous)
{
    // Without the handle, the caller could neither continue nor recognize the end.
    DBG_ASSERT(addr_hndl);
    return get_ipv6_addr(index, ipv6_addr, addr_hndl, [=](const net_iface_ctxt &iface) {
        // The explicit optional holds a value even if `next` is null, which keeps the end of the
        // list apart from a refused handle.
        return is_handle_of(iface, previous) ? std::optional{previous->next} : std::nullopt;
    });
}

int net_iface_get_ipv6_addr_info(unsigned index, net_iface_ipv6_addr_info *addr_info,
                                 net_iface_ipv6_handle addr_hndl)
{
    using info = net_iface_ipv6_addr_info;
    return net_iface_query(index, addr_info, [=](net_iface_ctxt &iface) -> std::optional<info> {
        mutex_guard guard{iface.lock};
        // Checked under the lock and before the first access, as the record may have been given up
        // since the caller got its handle.
        if (!is_handle_of(iface, addr_hndl))
            return std::nullopt;
        return info{addr_hndl->config_method, addr_hndl->remaining(addr_hndl->preferred),
                    addr_hndl->remaining(addr_hndl->valid)};
    });
}

int net_iface_get_dhcpv6_dns_addr(unsigned index, unsigned which, net_ipv6_addr *ipv6_addr)
{
    return net_iface_query(index, ipv6_addr, [=](auto &iface) {
        auto lease = tf6DhcpGetBootEntry(iface.treck_interface);
        // Differs from the IPv4 variant: without a lease, or with `which` past the last server,
        // the result is a success with a zero address.
        return lease && which < lease->dns.size() ? net_ipv6_addr{lease->dns[which]}
                                                  : net_ipv6_addr{};
    });
}

int net_iface_get_dhcpv6_server_addr(unsigned index, net_ipv6_addr *ipv6_addr)
{
    return net_iface_query(index, ipv6_addr, [](auto &iface) {
        auto lease = tf6DhcpGetBootEntry(iface.treck_interface);
        // Here a missing lease is a failure, unlike in net_iface_get_dhcpv6_dns_addr().
        return lease ? std::optional{net_ipv6_addr{lease->server}} : std::nullopt;
    });
}

int net_iface_get_ipv6_device_url(unsigned index, char *url, std::size_t size)
{
    // The lambda takes no lock, since both getters take iface.lock themselves.
    return net_iface_query_text(index, url, size, [=](auto &) {
        net_ipv6_addr address;
        net_iface_get_ipv6_preferred_addr(index, &address);
        if (address.is_zero())
            net_iface_get_ipv6_link_local_addr(index, &address);
        // The brackets are part of the URL syntax: without them, the colons of the address would
        // be taken for the one before a port number. Without any address the text is empty.
        return address.is_zero() ? "" : "http://[" + inet_addr_to_text(address.addr) + "]";
    });
}
