// net_iface_ctxt.h: the record of an interface, and what the sources of the interface manager
// share.
//
// The thread "netDrvr" handles each message under the interface's lock. The stack's callbacks take
// that lock too; they note what happened and post a message. Observers are called once the lock is
// released. The lock of the stored settings is taken after the interface's, never before.
//
// "treck" in a name stands for the TCP/IP stack (kits/tcpip).
#pragma once

#include <array>
#include <optional>
#include <string>

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
#include "common/network/interface/net_iface_perm_vars.h"
#include "common/network/link/net_link_logical.h"
#include "common/network/log/net_log.h"
#include "common/network/timers/net_timer.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/ipv4.h"
#include "kits/tcpip/ipv6.h"

enum net_iface_state_t : std::uint8_t {
    NET_IFACE_STATE_NOT_STARTED,
    NET_IFACE_STATE_ACQUIRE_LINK,
    NET_IFACE_STATE_OPENING_INTERFACE,  // lasts only if the link vanished during the open
    NET_IFACE_STATE_INTERFACE_OPEN,     // IPv4 and IPv6 have their own states within this one
    NET_IFACE_STATE_CLOSING_INTERFACE,  // waits for the DHCPv6 client
    NET_IFACE_NUM_STATES,
};

enum net_iface_msg_type_t : std::uint8_t {
    NET_IFACE_MSG_LINK_UP,
    NET_IFACE_MSG_LINK_UP_POLL,  // looks whether the link is up already
    NET_IFACE_MSG_LINK_DOWN,
    NET_IFACE_MSG_LINK_DOWN_PENDING,  // only logged
    NET_IFACE_MSG_NET_RESET,          // there are new settings, or another link
    NET_IFACE_MSG_IPV4_CONFIG_COMPLETE,
    NET_IFACE_MSG_IPV4_CONFIG_FAILED,  // no method is left
    NET_IFACE_MSG_IPV4_CONFIG_RETRY,   // a method has failed or lost its address: try the next
    NET_IFACE_MSG_IPV4_TRY_AGAIN,      // once a minute: see `ipv4_tries_again`
    NET_IFACE_MSG_IPV4_ARP_ANNOUNCE,
    NET_IFACE_MSG_IPV6_LOCAL_CFG_COMPLETE,
    NET_IFACE_MSG_IPV6_GLOBAL_CFG_COMPLETE,
    NET_IFACE_MSG_IPV6_CONFIG_FAILED,
    NET_IFACE_MSG_IPV6_CONFIG_RETRY,  // the DHCPv6 client has declined its addresses: start it anew
    NET_IFACE_MSG_IPV6_CLOSE_FINISH,  // the DHCPv6 client has stopped
    NET_IFACE_NUM_MSGS,
};

// Bits of `ipv4_flags` and `ipv6_flags`: why there is no address, or what is wrong with the one
// that there is.
enum ipv4_flag : std::uint16_t {
    ipv4_addr_in_use = 0x1,
    ipv4_addr_invalid = 0x2,
    ipv4_timed_out = 0x4,
    ipv4_dhcp_nak = 0x10,
    ipv4_lease_expired = 0x20,
    ipv4_server_found = 0x40,  // a DHCP server, which replaces the link-local address
    ipv4_internal_error = 0x8000,
};
enum ipv6_flag : std::uint16_t {
    ipv6_global_timed_out = 0x1,
    ipv6_global_lost = 0x2,
    ipv6_local_in_use = 0x10,  // a neighbour has the link-local address
    ipv6_internal_error = 0x8000,
};

enum net_iface_ipv6_state : std::uint8_t {
    IPV6_UNCONFIGURED,
    IPV6_CLOSING,  // waits for the DHCPv6 client
    IPV6_CONFIGURING,
    IPV6_LOCAL_CONFIGURED,
    IPV6_GLOBAL_CONFIGURED,  // 20 s later, with a global address or without
};

enum net_iface_ipv6_addr_state : std::uint8_t {
    NET_IFACE_IPV6_CONFIG_STARTED,  // duplicate address detection is running
    NET_IFACE_IPV6_CONFIG_FAILED,
    // From here on the address can be used.
    NET_IFACE_IPV6_CONFIG_COMPLETE,
    NET_IFACE_IPV6_CONFIG_DEPRECATED,
    NET_IFACE_IPV6_CONFIG_DUPLICATE,  // a neighbour has claimed it since
};

struct net_iface_ipv6_addr_t {
    bool is_taken = false;  // the record, in whatever state
    net_iface_ipv6_addr_state state = NET_IFACE_IPV6_CONFIG_STARTED;
    net_iface_ipv6_addr_t *next = nullptr;  // in the preferred list
    net_ipv6_addr address;
    net_iface_ipv6_method config_method = NET_IFACE_IPV6_CONFIGURED_MANUAL;
    std::uint32_t timestamp = 0;  // the tick count when the lifetimes were read
    std::uint32_t preferred = 0;  // seconds, or TM_6_INFINITE_LIFETIME
    std::uint32_t valid = 0;

    bool is_usable() const { return is_taken && state >= NET_IFACE_IPV6_CONFIG_COMPLETE; }
    // What is left of one of the two lifetimes, in seconds, or NET_IFACE_INFINITE.
    std::int32_t remaining(std::uint32_t lifetime) const;
};

struct net_iface_ctxt {
    std::uint8_t iface_enum = 0;
    net_iface_instance_oem_config_t oem_config;
    net_link_handle_t link_handle = NET_LINK_INVALID_HANDLE;
    tm_interface *treck_interface = nullptr;  // null: the slot is empty
    unsigned treck_idx = 0;                   // the interface's index: see net_iface.h
    tx_mutex lock;
    tx_thread recv_thread;
    char lock_name[32] = {}, recv_thread_name[32] = {};

    net_iface_state_t state = NET_IFACE_STATE_NOT_STARTED;
    std::uint32_t pending_events = 0;  // for the observers, when the message has been handled
    net_timer_handle_t timer_hndl_reset = NET_TIMER_INVALID_HANDLE;
    net_timer_handle_t timer_hndl_hostname = NET_TIMER_INVALID_HANDLE;
    bool reset_includes_ipv4 = false;

    net_iface_ipv4_state ipv4_cfg_state = IPV4_UNCONFIGURED;
    std::uint16_t ipv4_flags = 0;
    // The method that is running, or that gave the address.
    net_iface_ipv4_method ipv4_pending_config = NET_IFACE_IPV4_CONFIGURED_MANUAL;
    std::uint32_t ipv4_coll_detect_addr = 0;  // the own address or candidate, while it is watched
    std::uint32_t ipv4_checked_addr = 0;  // for net_iface_arp_check_addr(), until somebody answers
    unsigned autoip_coll_cnt = 0;         // conflicts of link-local addresses since one was free
    bool dhcp_started = false, bootp_started = false;
    bool ipv4_tries_again = false;  // once a minute, since it has no address or a link-local one
    std::uint32_t ipv4_lease_start = 0, ipv4_lease_length = 0;  // in the stack's milliseconds
    net_timer_handle_t msg_timer_arp = NET_TIMER_INVALID_HANDLE;
    // Delays the next attempt, by whatever method.
    net_timer_handle_t msg_timer_v4autoip = NET_TIMER_INVALID_HANDLE;

    net_iface_ipv6_state ipv6_cfg_state = IPV6_UNCONFIGURED;
    std::uint16_t ipv6_flags = 0;
    bool dhcpv6_started = false;
    bool ipv6_reopens = false;  // once it has closed
    // Ends the wait for a global address.
    net_timer_handle_t timer_hndl_v6autoconf = NET_TIMER_INVALID_HANDLE;
    std::array<net_iface_ipv6_addr_t, TM_6_MAX_LOCAL_MHOME> addr_map;  // by multihome index
    net_iface_ipv6_addr_t *ipv6_preferred_addr = nullptr;

    const char *name() const { return oem_config.name; }
    // What is left of the DHCP lease, in seconds, or NET_IFACE_INFINITE.
    std::int32_t ipv4_lease_remaining() const;
    bool is_opening_or_open() const
    {
        return state == NET_IFACE_STATE_OPENING_INTERFACE ||
               state == NET_IFACE_STATE_INTERFACE_OPEN;
    }
};

// --- net_iface.cpp. Records are never removed, so lookups take no lock.

// Null when there is no such interface.
net_iface_ctxt *net_iface_get_by_enum(unsigned iface_enum);
net_iface_ctxt *net_iface_get_by_index(unsigned index);
net_iface_ctxt &net_iface_from_treck_interface(const tm_interface *treck_interface);

// Logs a failed call of the stack. Returns whether `treck_rcode` is 0 or `also_fine`.
bool net_iface_check(const net_iface_ctxt &iface, const char *call, int treck_rcode,
                     int also_fine = TM_ENOERROR);

// --- net_iface_state.cpp

void net_iface_state_init();
[[noreturn]] void net_iface_state_loop();

// Never waits, and never fails.
void net_iface_send_msg(net_iface_msg_type_t type, net_iface_ctxt &iface);
// Removes the pending messages of these types, `last` included, since what they report has ended.
void net_iface_withdraw_msgs(net_iface_ctxt &iface, net_iface_msg_type_t first,
                             net_iface_msg_type_t last);
// Sends the message when a network timer expires whose user data is the interface.
template <net_iface_msg_type_t type>
void net_iface_msg_timer_func(void *iface)
{
    net_iface_send_msg(type, *static_cast<net_iface_ctxt *>(iface));
}
void net_iface_link_event_func(net_link_event_t event, void *iface);

// These restart the interface, or its IPv6 alone, one second after the last call.
void net_config_change_notify(net_iface_ctxt &iface);
void net_ipv6_change_notify(net_iface_ctxt &iface);
// Announces the name two seconds after the last call.
void net_hostname_change_notify(net_iface_ctxt &iface);

// --- net_iface_events.cpp and net_iface_cmd.cpp

void net_iface_events_init();
// The caller holds no lock.
void net_iface_notify_event(const net_iface_ctxt &iface, std::uint32_t events);

void net_iface_debug_init();

// --- net_iface_vars.cpp

void net_iface_vars_init();
// Loads the stored settings, or the interface's defaults.
void net_iface_vars_load(const net_iface_ctxt &iface);
// A copy of the stored settings.
net_iface_perm_vars_t net_iface_vars(const net_iface_ctxt &iface);

// For what a configuration has obtained: these save, and restart nothing. So a user who makes the
// address static keeps all that goes with it. A lease without a WINS or DNS server leaves the
// stored ones.
void net_iface_store_lease(const net_iface_ctxt &iface, const tm_boot_entry &lease);
void net_iface_store_var_ipv4_autoip_addr(const net_iface_ctxt &iface, std::uint32_t ipv4_addr);
void net_iface_set_ipv4_config_method(const net_iface_ctxt &iface, net_iface_ipv4_method method);

// --- net_iface_status.cpp

// The lease, while the interface has its address by that method, which is DHCP or BOOTP.
std::optional<tm_boot_entry> net_iface_lease(const net_iface_ctxt &iface,
                                             net_iface_ipv4_method method);

// What all getters share: clears `*out`, looks the interface up, and stores what `get` returns. If
// that is nothing, the result is NET_IFACE_FAIL.
template <typename Value, typename Get>
int net_iface_query(unsigned index, Value *out, Get get)
{
    DBG_ASSERT(NULL != out);
    *out = {};
    net_iface_ctxt *iface = net_iface_get_by_index(index);
    if (!iface)
        return NET_IFACE_NOT_FOUND;
    std::optional<Value> value = get(*iface);
    if (value)
        *out = *value;
    return value ? NET_IFACE_OK : NET_IFACE_FAIL;
}

// The same for a text.
template <typename Get>
int net_iface_query_text(unsigned index, char *buffer, std::size_t size, Get get)
{
    DBG_ASSERT(NULL != buffer);
    std::string text;
    int result = net_iface_query(index, &text, get);
    str_copy(buffer, size, text);
    return result;
}
