#include "common/network/interface/ipv4_config.h"

#include <bit>
#include <utility>

#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/wifi/wifi_intf.h"

namespace {

constexpr std::uint32_t announce_delay_ms = 1000;

// The methods that may follow the one that has just failed: bits of net_iface_ipv4_option.
std::uint32_t methods_after_failure(const net_iface_ctxt &iface)
{
    switch (iface.ipv4_pending_config) {
    case NET_IFACE_IPV4_CONFIGURED_DHCP:
        if (iface.ipv4_flags & (ipv4_dhcp_nak | ipv4_lease_expired))  // there is a server
            return NET_IFACE_IPV4_OPTION_DHCP | NET_IFACE_IPV4_OPTION_BOOTP |
                   NET_IFACE_IPV4_OPTION_AUTOIP;
        return NET_IFACE_IPV4_OPTION_BOOTP | NET_IFACE_IPV4_OPTION_AUTOIP;
    case NET_IFACE_IPV4_CONFIGURED_BOOTP:
        return NET_IFACE_IPV4_OPTION_AUTOIP;
    case NET_IFACE_IPV4_CONFIGURED_AUTOIP:
        if (iface.ipv4_flags & ipv4_server_found)
            return NET_IFACE_IPV4_OPTION_DHCP | NET_IFACE_IPV4_OPTION_AUTOIP;
        if (iface.ipv4_flags & ipv4_addr_in_use)
            return NET_IFACE_IPV4_OPTION_AUTOIP;
        return 0;
    default:  // manual
        return 0;
    }
}

// Ends all that the running method has started. A DHCP lease is released.
void stop_method(net_iface_ctxt &iface)
{
    ipv4_cancel_collision_detect(iface);
    if (std::exchange(iface.dhcp_started, false))
        tfDhcpUserStop(iface.treck_interface);
    if (std::exchange(iface.bootp_started, false))
        tfBootpUserStop(iface.treck_interface);
    iface.ipv4_lease_length = 0;
    iface.ipv4_tries_again = false;
    net_timer_cancel(iface.msg_timer_arp);
    net_timer_cancel(iface.msg_timer_v4autoip);
    net_iface_withdraw_msgs(iface, NET_IFACE_MSG_IPV4_CONFIG_COMPLETE,
                            NET_IFACE_MSG_IPV4_ARP_ANNOUNCE);
}

// Returns whether one is running. A method's number is that of its option bit.
bool start_first_of(net_iface_ctxt &iface, std::uint32_t candidates)
{
    iface.ipv4_cfg_state = IPV4_CONFIGURING;
    std::uint32_t allowed = candidates & net_iface_vars(iface).ipv4_config_options;
    if (allowed == 0) {
        net_iface_send_msg(NET_IFACE_MSG_IPV4_CONFIG_FAILED, iface);
        return false;
    }
    iface.ipv4_flags = 0;
    iface.ipv4_pending_config = static_cast<net_iface_ipv4_method>(std::countr_zero(allowed));
    if (ipv4_start_method(iface, iface.ipv4_pending_config))
        return true;
    if (iface.ipv4_flags == 0)
        iface.ipv4_flags = ipv4_internal_error;
    net_iface_send_msg(NET_IFACE_MSG_IPV4_CONFIG_RETRY, iface);
    return false;
}

// Enters `state` and removes the address. Returns false when the stack refuses.
bool ipv4_unconfig_interface(net_iface_ctxt &iface, net_iface_ipv4_state state)
{
    if (std::exchange(iface.ipv4_cfg_state, state) == IPV4_CONFIGURED)
        iface.pending_events |= NET_IFACE_EVENT_IPV4;
    stop_method(iface);
    if (!net_iface_check(iface, "tfUnConfigInterface", tfUnConfigInterface(iface.treck_interface),
                         TM_ENOENT)) {
        iface.ipv4_flags |= ipv4_internal_error;
        return false;
    }
    NET_LOG(LOG_NOTICE, "NET: IPv4 is down on %s\n", iface.name());
    return true;
}

void ipv4_config_retry(net_iface_ctxt &iface)
{
    if (iface.ipv4_cfg_state == IPV4_CONFIGURED) {
        bool removed = ipv4_unconfig_interface(iface, IPV4_RECONFIGURING);
        iface.ipv4_cfg_state = removed ? IPV4_CONFIGURING : IPV4_UNCONFIGURED;
    }
    if (iface.ipv4_cfg_state == IPV4_CONFIGURING)
        ipv4_open_interface(iface);
}

// --- a method has succeeded

struct ipv4_setup {
    std::uint32_t address, mask, gateway;
};

bool is_leased(net_iface_ipv4_method method)
{
    return method == NET_IFACE_IPV4_CONFIGURED_DHCP || method == NET_IFACE_IPV4_CONFIGURED_BOOTP;
}

std::optional<ipv4_setup> take_lease(net_iface_ctxt &iface)
{
    bool by_dhcp = iface.ipv4_pending_config == NET_IFACE_IPV4_CONFIGURED_DHCP;
    std::optional<tm_boot_entry> lease = by_dhcp ? tfDhcpUserGetBootEntry(iface.treck_interface)
                                                 : tfBootpUserGetBootEntry(iface.treck_interface);
    if (!lease) {
        NET_LOG(LOG_ERR, "NET: %s failed on %s\n",
                by_dhcp ? "tfDhcpUserGetBootEntry" : "tfBootpUserGetBootEntry", iface.name());
        if (by_dhcp)
            dhcpd_var_restore_all();  // resets the printer's own DHCP server; why isn't known
        return std::nullopt;
    }
    if (by_dhcp)
        ipv4_note_lease(iface, *lease);
    else
        lease->wins[0] = lease->dns[0] = 0;  // with BOOTP these servers are the user's choice
    net_iface_store_lease(iface, *lease);
    return ipv4_setup{lease->address, lease->mask, lease->router};
}

std::optional<ipv4_setup> take_setup(net_iface_ctxt &iface)
{
    if (is_leased(iface.ipv4_pending_config))
        return take_lease(iface);
    // The own address as gateway puts every destination on the link.
    if (iface.ipv4_pending_config == NET_IFACE_IPV4_CONFIGURED_AUTOIP)
        return ipv4_setup{iface.ipv4_coll_detect_addr, TM_LINK_LOCAL_MASK,
                          iface.ipv4_coll_detect_addr};
    // The stored address may have changed since it was probed. A reset follows in that case.
    net_iface_perm_vars_t vars = net_iface_vars(iface);
    return ipv4_setup{iface.ipv4_coll_detect_addr, vars.ipv4_subnet_mask, vars.ipv4_gateway};
}

void ipv4_add_linklocal_route(const net_iface_ctxt &iface, std::uint32_t address)
{
    int error = tfAddStaticRoute(iface.treck_interface, TM_LINK_LOCAL_NETWORK, TM_LINK_LOCAL_MASK);
    if (error != TM_ENOERROR)
        NET_LOG(LOG_ERR, "NET: tfAddStaticRoute failed on %s (addr=%08x, error=%d)\n", iface.name(),
                address, error);
}

bool add_routes(const net_iface_ctxt &iface, const ipv4_setup &setup)
{
    tm_interface *interface = iface.treck_interface;
    if (!net_iface_check(iface, "tfSetMcastInterface", tfSetMcastInterface(interface), TM_EALREADY))
        return false;
    if (setup.gateway != 0 &&
        !net_iface_check(iface, "tfAddDefaultGateway",
                         tfAddDefaultGateway(interface, setup.gateway), TM_EROUTEEXISTS))
        return false;
    if (iface.ipv4_pending_config != NET_IFACE_IPV4_CONFIGURED_AUTOIP)
        ipv4_add_linklocal_route(iface, setup.address);
    return true;
}

// Returns why the address can't be used (an ipv4_flag), or 0.
std::uint16_t apply(net_iface_ctxt &iface, const ipv4_setup &setup)
{
    if (!net_iface_check(iface, "tfFinishOpenInterface",
                         tfFinishOpenInterface(iface.treck_interface, setup.address, setup.mask)))
        return ipv4_internal_error;
    net_iface_set_ipv4_config_method(iface, iface.ipv4_pending_config);
    iface.ipv4_cfg_state = IPV4_CONFIGURED;
    if (!add_routes(iface, setup))
        return ipv4_internal_error;
    if (!is_leased(iface.ipv4_pending_config))
        return 0;  // the probes have started the watch

    int result = ipv4_start_collision_detect(iface, setup.address);
    if (result == TM_ENOERROR)
        return 0;
    if (result != TM_EADDRINUSE)
        return ipv4_internal_error;
    NET_LOG(LOG_ERR, "NET: Late collision detected for IPv4 addr %s (arp cache) on %s\n",
            inet_addr_to_text(setup.address).c_str(), iface.name());
    return ipv4_addr_in_use;
}

void fail(net_iface_ctxt &iface)
{
    NET_LOG(LOG_ERR, "NET: IPv4 configuration failed on %s\n", iface.name());
    ipv4_close_interface(iface);
    ipv4_try_again_later(iface);
}

void ipv4_config_complete(net_iface_ctxt &iface)
{
    std::optional<ipv4_setup> setup = take_setup(iface);
    std::uint16_t failure = ipv4_internal_error;
    if (setup)
        failure = apply(iface, *setup);
    if (failure != 0) {
        iface.ipv4_flags |= failure;
        fail(iface);
        return;
    }
    net_timer_restart_ms(iface.msg_timer_arp, announce_delay_ms,
                         net_iface_msg_timer_func<NET_IFACE_MSG_IPV4_ARP_ANNOUNCE>, &iface);
    NET_LOG(LOG_NOTICE, "NET: got IPv4 addr %s on %s\n", inet_addr_to_text(setup->address).c_str(),
            iface.name());
    net_log_step("NET: IPv4 is up on %s\n", iface.name());
    if (iface.iface_enum == net_iface_main_slot)
        wifi_intf_sta_ip_ready();
    iface.pending_events |= NET_IFACE_EVENT_IPV4;
    if (iface.ipv4_pending_config == NET_IFACE_IPV4_CONFIGURED_AUTOIP &&
        net_iface_vars(iface).ipv4_config_options & NET_IFACE_IPV4_OPTION_DHCP)
        ipv4_try_again_later(iface);
}

// A link-local address stays until a DHCP server has answered.
void try_again(net_iface_ctxt &iface)
{
    if (iface.ipv4_cfg_state == IPV4_UNCONFIGURED)
        ipv4_open_interface(iface);
    else if (!ipv4_start_method(iface, NET_IFACE_IPV4_CONFIGURED_DHCP))
        ipv4_try_again_later(iface);
}

void announce(const net_iface_ctxt &iface)
{
    // A single announcement has no interval, and nobody waits for its end.
    constexpr unsigned announcements = 1;
    constexpr std::uint32_t interval_ms = 1000, total_ms = 1000;
    std::uint32_t address = 0;
    tfGetIpAddress(iface.treck_interface, &address);
    int error =
        tfUserStartArpSend(iface.treck_interface, address, announcements, interval_ms, total_ms);
    if (error != TM_ENOERROR)
        NET_LOG(LOG_ERR, "NET: tfUserStartArpSend failed on %s (error=%d)\n", iface.name(), error);
}

}  // namespace

// Starts the first method, or the one that follows a failed one.
void ipv4_open_interface(net_iface_ctxt &iface)
{
    NET_LOG(LOG_DEBUG, "NET: ==>%s\n", __func__);
    bool is_first = iface.ipv4_cfg_state == IPV4_UNCONFIGURED;
    DBG_ASSERT(is_first || iface.ipv4_cfg_state == IPV4_CONFIGURING);
    if (is_first)
        iface.autoip_coll_cnt = 0;
    stop_method(iface);
    bool started =
        start_first_of(iface, is_first ? net_iface_all_ipv4_options : methods_after_failure(iface));
    NET_LOG(LOG_DEBUG, started ? "NET: <==%s: success\n" : "NET: <==%s: failed!!\n", __func__);
}

void ipv4_close_interface(net_iface_ctxt &iface)
{
    if (iface.ipv4_cfg_state == IPV4_UNCONFIGURED)
        stop_method(iface);  // another try may be waiting for its time
    else
        ipv4_unconfig_interface(iface, IPV4_CLOSING);
    iface.ipv4_cfg_state = IPV4_UNCONFIGURED;
}

void ipv4_handle_message(net_iface_ctxt &iface, net_iface_msg_type_t type)
{
    bool configuring = iface.ipv4_cfg_state == IPV4_CONFIGURING;
    bool configured = iface.ipv4_cfg_state == IPV4_CONFIGURED;
    if (type == NET_IFACE_MSG_IPV4_CONFIG_COMPLETE && configuring)
        ipv4_config_complete(iface);
    else if (type == NET_IFACE_MSG_IPV4_CONFIG_RETRY)
        ipv4_config_retry(iface);
    else if (type == NET_IFACE_MSG_IPV4_CONFIG_FAILED && (configuring || configured))
        fail(iface);
    else if (type == NET_IFACE_MSG_IPV4_TRY_AGAIN && iface.ipv4_tries_again)
        try_again(iface);
    else if (type == NET_IFACE_MSG_IPV4_ARP_ANNOUNCE && configured)
        announce(iface);
}
