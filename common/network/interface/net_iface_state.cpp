// net_iface_state.cpp: the thread "netDrvr": each interface follows its link and its settings.
//
//   ACQUIRE_LINK --link up--> OPENING_INTERFACE --> INTERFACE_OPEN
//        ^                                               | link down, or new settings
//        +----------------- CLOSING_INTERFACE <----------+
//
// New settings for IPv6 alone restart it within INTERFACE_OPEN, and IPv4 goes on undisturbed.
#include <utility>

#include "common/network/interface/ipv4_config.h"
#include "common/network/interface/ipv6_config.h"
#include "common/network/threads/net_mailbox.h"
#include "common/network/threads/net_thread.h"

namespace {

constexpr std::uint32_t reset_delay_ms = 1000;
constexpr std::uint32_t hostname_delay_ms = 2000;

constexpr const char *state_names[NET_IFACE_NUM_STATES] = {
    "NET_IFACE_STATE_NOT_STARTED",       "NET_IFACE_STATE_ACQUIRE_LINK",
    "NET_IFACE_STATE_OPENING_INTERFACE", "NET_IFACE_STATE_INTERFACE_OPEN",
    "NET_IFACE_STATE_CLOSING_INTERFACE",
};
constexpr const char *msg_names[NET_IFACE_NUM_MSGS] = {
    "NET_IFACE_MSG_LINK_UP",
    "NET_IFACE_MSG_LINK_UP_POLL",
    "NET_IFACE_MSG_LINK_DOWN",
    "NET_IFACE_MSG_LINK_DOWN_PENDING",
    "NET_IFACE_MSG_NET_RESET",
    "NET_IFACE_MSG_IPV4_CONFIG_COMPLETE",
    "NET_IFACE_MSG_IPV4_CONFIG_FAILED",
    "NET_IFACE_MSG_IPV4_CONFIG_RETRY",
    "NET_IFACE_MSG_IPV4_TRY_AGAIN",
    "NET_IFACE_MSG_IPV4_ARP_ANNOUNCE",
    "NET_IFACE_MSG_IPV6_LOCAL_CFG_COMPLETE",
    "NET_IFACE_MSG_IPV6_GLOBAL_CFG_COMPLETE",
    "NET_IFACE_MSG_IPV6_CONFIG_FAILED",
    "NET_IFACE_MSG_IPV6_CONFIG_RETRY",
    "NET_IFACE_MSG_IPV6_CLOSE_FINISH",
};

// Observers hear of the events of one message singly, in this order.
constexpr net_iface_event event_order[] = {NET_IFACE_EVENT_RESET, NET_IFACE_EVENT_IPV4,
                                           NET_IFACE_EVENT_IPV6_LOCAL, NET_IFACE_EVENT_IPV6_GLOBAL};

struct net_iface_msg_t {
    net_iface_msg_type_t type;
    net_iface_ctxt *iface;
    bool operator==(const net_iface_msg_t &) const = default;
};

struct {
    net_mailbox<net_iface_msg_t, NET_IFACE_NUM_MSGS * NET_MAX_INTERFACES> mailbox;
    net_iface_ipv4_state last_ipv4_cfg_state = IPV4_UNCONFIGURED;
    void (*hostname_hook)(unsigned iface_enum) = nullptr;
} state_machine;

// --- delayed work after changed settings

void cancel_reset(net_iface_ctxt &iface)
{
    net_timer_cancel(iface.timer_hndl_reset);
    net_timer_cancel(iface.timer_hndl_hostname);
    state_machine.mailbox.withdraw({NET_IFACE_MSG_NET_RESET, &iface});
    iface.reset_includes_ipv4 = false;
}

// An interface that isn't open reads the new settings when it opens.
void schedule_reset(net_iface_ctxt &iface, bool includes_ipv4)
{
    mutex_guard guard{iface.lock};
    if (!iface.is_opening_or_open())
        return;
    if (includes_ipv4) {
        iface.reset_includes_ipv4 = true;
        net_timer_cancel(iface.timer_hndl_hostname);  // the new address announces the name too
    }
    net_timer_restart_ms(iface.timer_hndl_reset, reset_delay_ms,
                         net_iface_msg_timer_func<NET_IFACE_MSG_NET_RESET>, &iface);
}

void net_hostname_timer_func(void *user_data)
{
    auto &iface = *static_cast<net_iface_ctxt *>(user_data);
    {
        mutex_guard guard{iface.lock};
        ipv4_set_dhcp_hostname(iface);
    }
    if (state_machine.hostname_hook)
        state_machine.hostname_hook(iface.iface_enum);
    net_iface_notify_event(iface, NET_IFACE_EVENT_IPV4);
}

// --- opening and closing

void acquire_link(net_iface_ctxt &iface)
{
    iface.state = NET_IFACE_STATE_ACQUIRE_LINK;
    net_iface_send_msg(NET_IFACE_MSG_LINK_UP_POLL, iface);
}

void set_ipv6_interface_id(net_iface_ctxt &iface, unsigned link_index)
{
    net_mac_address mac;
    int net_iface_rcode = net_link_get_phys_addr(link_index, mac.data(), mac.size());
    if (net_iface_rcode != 0)
        NET_LOG(LOG_ERR, "NET: net_link_get_phys_addr error (link_index=%d net_iface_rcode=%d)\n",
                link_index, net_iface_rcode);
    DBG_ASSERT(net_iface_rcode == 0);
    if (!net_iface_check(iface, "tf6Eui48SetInterfaceId",
                         tf6Eui48SetInterfaceId(iface.treck_interface, mac)))
        iface.ipv6_flags |= ipv6_internal_error;
}

void net_iface_open_interface(net_iface_ctxt &iface)
{
    cancel_reset(iface);
    iface.state = NET_IFACE_STATE_OPENING_INTERFACE;
    iface.pending_events |= NET_IFACE_EVENT_RESET;
    net_log_step("NET: opening network interface %s\n", iface.name());
    unsigned link_index = net_link_get_active_link(iface.link_handle);
    if (link_index == 0) {
        net_log_step("NET: link down - aborting open network interface %s\n", iface.name());
        return;
    }
    set_ipv6_interface_id(iface, link_index);
    net_iface_perm_vars_t vars = net_iface_vars(iface);
    if (vars.ipv4_enabled)
        ipv4_open_interface(iface);
    if (vars.ipv6_enabled)
        ipv6_open_interface(iface);
    iface.state = NET_IFACE_STATE_INTERFACE_OPEN;
}

// An interface that the stack refuses to close is opened again all the same.
void net_iface_finish_close(net_iface_ctxt &iface)
{
    if (iface.ipv6_cfg_state != IPV6_UNCONFIGURED)
        return;
    net_iface_check(iface, "tcpip_close_interface", tcpip_close_interface(iface.treck_interface));
    net_log_step("NET: closed network interface %s\n", iface.name());
    acquire_link(iface);
}

void net_iface_close_interface(net_iface_ctxt &iface)
{
    iface.state = NET_IFACE_STATE_CLOSING_INTERFACE;
    iface.ipv6_reopens = false;
    ipv4_close_interface(iface);
    if (iface.ipv6_cfg_state >= IPV6_CONFIGURING)
        ipv6_close_interface(iface);
    net_iface_finish_close(iface);
}

void reopen_ipv6_when_closed(net_iface_ctxt &iface)
{
    if (!iface.ipv6_reopens || iface.ipv6_cfg_state != IPV6_UNCONFIGURED)
        return;
    iface.ipv6_reopens = false;
    if (net_iface_vars(iface).ipv6_enabled)
        ipv6_open_interface(iface);
}

void reset(net_iface_ctxt &iface)
{
    NET_LOG(LOG_NOTICE, "NET: resetting network interface %s (state: %d)\n", iface.name(),
            iface.state);
    if (iface.state == NET_IFACE_STATE_OPENING_INTERFACE) {
        acquire_link(iface);
    } else if (iface.reset_includes_ipv4) {
        net_iface_close_interface(iface);
    } else {
        iface.ipv6_reopens = true;
        if (iface.ipv6_cfg_state >= IPV6_CONFIGURING)
            ipv6_close_interface(iface);
        reopen_ipv6_when_closed(iface);
    }
}

void lose_link(net_iface_ctxt &iface)
{
    iface.pending_events |= NET_IFACE_EVENT_RESET;
    if (iface.state == NET_IFACE_STATE_OPENING_INTERFACE)
        acquire_link(iface);
    else
        net_iface_close_interface(iface);
}

// What a state doesn't expect is ignored.
void handle(net_iface_msg_type_t type, net_iface_ctxt &iface)
{
    if (iface.state == NET_IFACE_STATE_ACQUIRE_LINK) {
        bool may_be_up = type == NET_IFACE_MSG_LINK_UP || type == NET_IFACE_MSG_LINK_UP_POLL;
        if (may_be_up && net_link_is_up(iface.link_handle))
            net_iface_open_interface(iface);
        return;
    }
    if (iface.state == NET_IFACE_STATE_CLOSING_INTERFACE) {
        ipv6_handle_message(iface, type);
        net_iface_finish_close(iface);
    } else if (type == NET_IFACE_MSG_LINK_DOWN) {
        lose_link(iface);
    } else if (type == NET_IFACE_MSG_NET_RESET) {
        reset(iface);
    } else if (iface.state == NET_IFACE_STATE_INTERFACE_OPEN) {
        ipv4_handle_message(iface, type);
        ipv6_handle_message(iface, type);
        reopen_ipv6_when_closed(iface);
    }
    state_machine.last_ipv4_cfg_state = iface.ipv4_cfg_state;
}

// Returns the events for the observers.
std::uint32_t handle_locked(net_iface_msg_type_t type, net_iface_ctxt &iface)
{
    mutex_guard guard{iface.lock};
    NET_LOG(LOG_DEBUG, "NET: state_loop %s (%08x) got msg %s in state %s\n", iface.name(), &iface,
            msg_names[type], state_names[iface.state]);
    handle(type, iface);
    return std::exchange(iface.pending_events, 0);
}

}  // namespace

void net_iface_state_init()
{
    net_check_created("NET", "g_msg_queue", state_machine.mailbox.create("netdrvr"));
}

void net_iface_state_loop()
{
    for (;;) {
        auto [type, iface] = state_machine.mailbox.receive();
        std::uint32_t events = handle_locked(type, *iface);
        for (net_iface_event event : event_order) {
            if (events & event)
                net_iface_notify_event(*iface, event);
        }
    }
}

void net_iface_send_msg(net_iface_msg_type_t type, net_iface_ctxt &iface)
{
    state_machine.mailbox.post({type, &iface});
}

void net_iface_withdraw_msgs(net_iface_ctxt &iface, net_iface_msg_type_t first,
                             net_iface_msg_type_t last)
{
    for (unsigned type = first; type <= last; ++type)
        state_machine.mailbox.withdraw({static_cast<net_iface_msg_type_t>(type), &iface});
}

void net_iface_link_event_func(net_link_event_t event, void *user_data)
{
    DBG_ASSERT(user_data);
    auto &iface = *static_cast<net_iface_ctxt *>(user_data);
    switch (event) {
    case NET_LINK_EVENT_DOWN_PENDING:
        return net_iface_send_msg(NET_IFACE_MSG_LINK_DOWN_PENDING, iface);
    case NET_LINK_EVENT_DOWN:
        return net_iface_send_msg(NET_IFACE_MSG_LINK_DOWN, iface);
    case NET_LINK_EVENT_UP:
        return net_iface_send_msg(NET_IFACE_MSG_LINK_UP, iface);
    case NET_LINK_EVENT_RESET:
        return net_config_change_notify(iface);
    }
    NET_LOG(LOG_ERR, "NET: unhandled event on %s\n", iface.name());
}

void net_config_change_notify(net_iface_ctxt &iface)
{
    schedule_reset(iface, true);
}

void net_ipv6_change_notify(net_iface_ctxt &iface)
{
    schedule_reset(iface, false);
}

void net_hostname_change_notify(net_iface_ctxt &iface)
{
    mutex_guard guard{iface.lock};
    if (iface.is_opening_or_open())
        net_timer_restart_ms(iface.timer_hndl_hostname, hostname_delay_ms, net_hostname_timer_func,
                             &iface);
}

void net_iface_timer_cancel(unsigned index)
{
    net_iface_ctxt *iface = net_iface_get_by_index(index);
    if (!iface) {
        NET_LOG(LOG_ERR, "NET: %s: bad index (line %d, idx=%d)\n", __func__, __LINE__, index);
        return;
    }
    mutex_guard guard{iface->lock};
    cancel_reset(*iface);
}

void net_iface_set_hostname_hook(void (*nbns_name_reregister)(unsigned iface_enum))
{
    state_machine.hostname_hook = nbns_name_reregister;
}

net_iface_ipv4_state net_iface_get_last_ipv4_cfg_state()
{
    return state_machine.last_ipv4_cfg_state;
}
