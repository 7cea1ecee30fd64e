#include "common/network/interface/ipv6_config.h"

#include <iterator>

namespace {

// What the DHCPv6 client proposes, in seconds.
constexpr std::uint32_t hour = 3600;
constexpr std::uint32_t renew_time = 4 * hour, rebind_time = 6 * hour;
constexpr std::uint32_t preferred_lifetime = 8 * hour, valid_lifetime = 10 * hour;

constexpr const char *dhcp_event_names[] = {
    "TM_6_DHCP_EVENT_NO_SERVER",      "TM_6_DHCP_EVENT_SOLICIT_TIMEOUT",
    "TM_6_DHCP_EVENT_CONFIRM_FAILED", "TM_6_DHCP_EVENT_CONFIRM_OK",
    "TM_6_DHCP_EVENT_INFO_RECEIVED",  "TM_6_DHCP_EVENT_LEASE_RENEWED",
    "TM_6_DHCP_EVENT_STOPPED",
};

void report_internal_error(net_iface_ctxt &iface)
{
    iface.ipv6_flags |= ipv6_internal_error;
    net_iface_send_msg(NET_IFACE_MSG_IPV6_CONFIG_FAILED, iface);
}

// --- the DHCPv6 client

void ipv6_dhcp_notify_func(tm_interface *interface, tm_6_dhcp_event event)
{
    DBG_ASSERT(event < std::size(dhcp_event_names));
    net_iface_ctxt &iface = net_iface_from_treck_interface(interface);
    mutex_guard guard{iface.lock};
    NET_LOG(LOG_DEBUG, "NET: ipv6_dhcp_notify_func got %s on %s\n", dhcp_event_names[event],
            iface.name());
    if (event == TM_6_DHCP_EVENT_LEASE_RENEWED)
        ipv6_addr_update_lifetimes(iface, TM_6_MHOME_DHCP);
    else if (event == TM_6_DHCP_EVENT_STOPPED)
        net_iface_send_msg(NET_IFACE_MSG_IPV6_CLOSE_FINISH, iface);
}

bool ipv6_dhcp_setup(const net_iface_ctxt &iface)
{
    tm_interface *interface = iface.treck_interface;
    char name[NET_IFACE_HOSTNAME_SIZE];
    net_iface_get_hostname(iface.treck_idx, name, sizeof name);
    constexpr unsigned requests = TM_6_DHCP_REQUEST_DNS | TM_6_DHCP_REQUEST_DOMAINS;
    return net_iface_check(iface, "tf6UseDhcp", tf6UseDhcp(interface, ipv6_dhcp_notify_func)) &&
           net_iface_check(iface, "tfUserSetFqdn", tfUserSetFqdn(interface, name)) &&
           net_iface_check(iface, "tf6DhcpSetOption", tf6DhcpSetOption(interface, requests)) &&
           net_iface_check(iface, "tf6DhcpSetIaOption",
                           tf6DhcpSetIaOption(interface, renew_time, rebind_time)) &&
           net_iface_check(iface, "tf6DhcpSetAddrOption",
                           tf6DhcpSetAddrOption(interface, preferred_lifetime, valid_lifetime));
}

// The client has declined all its addresses, and has stopped.
void ipv6_dhcp_restart(net_iface_ctxt &iface)
{
    iface.dhcpv6_started = false;
    if (!(net_iface_vars(iface).ipv6_config_options & NET_IFACE_IPV6_OPTION_DHCPV6))
        return;
    ipv6_addr_forget(iface, TM_6_MHOME_DHCP);
    iface.dhcpv6_started =
        ipv6_dhcp_setup(iface) &&
        net_iface_check(iface, "tfNgConfigInterface", tfNgConfigInterface(iface.treck_interface),
                        TM_EINPROGRESS);
    if (!iface.dhcpv6_started)
        report_internal_error(iface);
}

// --- the stages

bool open_in_stack(net_iface_ctxt &iface)
{
    net_iface_perm_vars_t vars = net_iface_vars(iface);
    bool use_dhcp = vars.ipv6_config_options & NET_IFACE_IPV6_OPTION_DHCPV6;
    if (use_dhcp && !ipv6_dhcp_setup(iface))
        return false;
    net_ipv6_addr manual =
        vars.ipv6_config_options & NET_IFACE_IPV6_OPTION_MANUAL ? vars.ipv6_addr : net_ipv6_addr{};
    int result = tfNgOpenInterface(iface.treck_interface, manual.addr, manual.prefix_len, use_dhcp,
                                   ipv6_addr_notify_func);
    if (result == TM_EALREADY)
        NET_LOG(LOG_ERR, "NET: tfNgOpenInterface is already in process (unexpected)\n");
    if (!net_iface_check(iface, "tfNgOpenInterface", result, TM_EINPROGRESS))
        return false;
    iface.dhcpv6_started = use_dhcp;
    return true;
}

void ipv6_local_config_complete(net_iface_ctxt &iface)
{
    if (!net_iface_check(iface, "tf6SetMcastInterface", tf6SetMcastInterface(iface.treck_interface),
                         TM_EALREADY)) {
        report_internal_error(iface);
        return;
    }
    net_log_step("NET: IPv6 local is up on %s\n", iface.name());
    iface.ipv6_cfg_state = IPV6_LOCAL_CONFIGURED;
    iface.pending_events |= NET_IFACE_EVENT_IPV6_LOCAL;
}

// A global address that comes later causes no event.
void ipv6_global_config_complete(net_iface_ctxt &iface)
{
    if (iface.ipv6_preferred_addr) {
        net_log_step("NET: IPv6 global is up on %s\n", iface.name());
    } else {
        NET_LOG(LOG_INFO, "NET: IPv6 global config timed out on %s\n", iface.name());
        iface.ipv6_flags |= ipv6_global_timed_out;
    }
    iface.ipv6_cfg_state = IPV6_GLOBAL_CONFIGURED;
    iface.pending_events |= NET_IFACE_EVENT_IPV6_GLOBAL;
}

// All other addresses go with the link-local one.
void ipv6_unconfig_linklocal(const net_iface_ctxt &iface)
{
    NET_LOG(LOG_INFO, "NET: unconfiguring link-local IPv6 addr on %s (disables IPv6)\n",
            iface.name());
    int result = tfNgUnConfigInterface(iface.treck_interface, TM_6_MHOME_LINK_LOCAL);
    if (result != TM_ENETDOWN)
        net_iface_check(iface, "tfNgUnConfigInterface", result, TM_ENOENT);
}

void ipv6_finish_close(net_iface_ctxt &iface)
{
    DBG_ASSERT(iface.ipv6_cfg_state < IPV6_CONFIGURING);
    ipv6_unconfig_linklocal(iface);
    ipv6_addr_forget(iface);
    DBG_ASSERT(!iface.ipv6_preferred_addr);
    net_timer_cancel(iface.timer_hndl_v6autoconf);
    net_iface_withdraw_msgs(iface, NET_IFACE_MSG_IPV6_LOCAL_CFG_COMPLETE,
                            NET_IFACE_MSG_IPV6_CLOSE_FINISH);
    iface.dhcpv6_started = false;
    iface.ipv6_cfg_state = IPV6_UNCONFIGURED;
    net_log_step("NET: IPv6 is down on %s\n", iface.name());
}

}  // namespace

void ipv6_open_interface(net_iface_ctxt &iface)
{
    NET_LOG(LOG_DEBUG, "NET: ==>%s\n", __func__);
    net_log_step("NET: starting IPv6 config on %s\n", iface.name());
    iface.ipv6_cfg_state = IPV6_CONFIGURING;
    iface.ipv6_flags = 0;
    bool opened = open_in_stack(iface);
    if (!opened)
        report_internal_error(iface);
    NET_LOG(LOG_DEBUG, opened ? "NET: <==%s: success\n" : "NET: <==%s: failed\n", __func__);
}

void ipv6_close_interface(net_iface_ctxt &iface)
{
    if (iface.ipv6_cfg_state >= IPV6_LOCAL_CONFIGURED)
        iface.pending_events |= NET_IFACE_EVENT_IPV6_LOCAL;
    if (iface.ipv6_cfg_state == IPV6_GLOBAL_CONFIGURED)
        iface.pending_events |= NET_IFACE_EVENT_IPV6_GLOBAL;
    iface.ipv6_cfg_state = IPV6_CLOSING;
    if (!iface.dhcpv6_started) {
        ipv6_finish_close(iface);
        return;
    }
    NET_LOG(LOG_INFO, "NET: waiting for DHCPv6 client to stop on %s...\n", iface.name());
    if (!net_iface_check(iface, "tf6DhcpUserStop", tf6DhcpUserStop(iface.treck_interface)))
        ipv6_finish_close(iface);
}

void ipv6_handle_message(net_iface_ctxt &iface, net_iface_msg_type_t type)
{
    net_iface_ipv6_state state = iface.ipv6_cfg_state;
    if (type == NET_IFACE_MSG_IPV6_CLOSE_FINISH && state == IPV6_CLOSING) {
        NET_LOG(LOG_INFO, "NET: DHCPv6 client stopped on %s\n", iface.name());
        ipv6_finish_close(iface);
    } else if (type == NET_IFACE_MSG_IPV6_LOCAL_CFG_COMPLETE && state == IPV6_CONFIGURING) {
        ipv6_local_config_complete(iface);
    } else if (type == NET_IFACE_MSG_IPV6_GLOBAL_CFG_COMPLETE && state == IPV6_LOCAL_CONFIGURED) {
        ipv6_global_config_complete(iface);
    } else if (type == NET_IFACE_MSG_IPV6_CONFIG_RETRY && state >= IPV6_LOCAL_CONFIGURED) {
        ipv6_dhcp_restart(iface);
    } else if (type == NET_IFACE_MSG_IPV6_CONFIG_FAILED && state >= IPV6_CONFIGURING) {
        NET_LOG(LOG_ERR, "NET: IPv6 configuration failed on %s\n", iface.name());
        ipv6_close_interface(iface);
    }
}
