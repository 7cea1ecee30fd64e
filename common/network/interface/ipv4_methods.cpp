// ipv4_methods.cpp: the four ways to an IPv4 address, and the stack's callbacks for them.
#include <bit>
#include <utility>

#include "common/base/bytes/byte_reader.h"
#include "common/network/interface/ipv4_config.h"
#include "kits/tcpip/dhcp_options.h"

namespace {

// Four sends, with 2, 4, 8 and 16 s for an answer.
constexpr unsigned boot_sends = 4;
constexpr unsigned boot_first_timeout_s = 2;
// Without it, a server that refuses its own offers would be asked as fast as the wire allows.
constexpr std::uint32_t pause_after_nak_ms = 2000;
constexpr std::uint32_t next_try_ms = 60'000;

constexpr std::uint8_t wanted_options[] = {option_router, option_subnet_mask, option_domain_name,
                                           option_wins,   option_host_name,   option_dns};

struct arp_probes {
    unsigned count;
    std::uint32_t interval_ms;
};
constexpr arp_probes manual_probes = {1, 200};
constexpr arp_probes autoip_probes = {4, 1000};

constexpr unsigned most_cache_collisions = 254;
// RFC 3927: from the tenth conflict on, one attempt a minute.
constexpr unsigned most_quick_attempts = 9;
constexpr std::uint32_t rate_limit_ms = 60'000;

void give_up_method(net_iface_ctxt &iface, ipv4_flag reason)
{
    iface.ipv4_flags |= reason;
    net_iface_send_msg(NET_IFACE_MSG_IPV4_CONFIG_RETRY, iface);
}

void give_up_method_after(std::uint32_t delay_ms, net_iface_ctxt &iface, ipv4_flag reason)
{
    iface.ipv4_flags |= reason;
    net_timer_restart_ms(iface.msg_timer_v4autoip, delay_ms,
                         net_iface_msg_timer_func<NET_IFACE_MSG_IPV4_CONFIG_RETRY>, &iface);
}

bool open_stack_interface(const net_iface_ctxt &iface)
{
    return net_iface_check(iface, "tfOpenInterface", tfOpenInterface(iface.treck_interface),
                           TM_EINPROGRESS);
}

bool send_probes(const net_iface_ctxt &iface, std::uint32_t address, const arp_probes &probes)
{
    return net_iface_check(iface, "tfUserStartArpSend",
                           tfUserStartArpSend(iface.treck_interface, address, probes.count,
                                              probes.interval_ms,
                                              probes.count * probes.interval_ms));
}

// --- manual

bool ipv4_start_manual(net_iface_ctxt &iface)
{
    net_log_step("NET: starting IPv4 manual config on %s\n", iface.name());
    std::uint32_t address = net_iface_vars(iface).ipv4_addr;
    if (address == 0) {
        NET_LOG(LOG_ERR, "NET: IPv4 manual addr %s is invalid on %s\n",
                inet_addr_to_text(address).c_str(), iface.name());
        iface.ipv4_flags |= ipv4_addr_invalid;
        return false;
    }
    if (!open_stack_interface(iface))
        return false;
    int result = ipv4_start_collision_detect(iface, address);
    if (result == TM_EADDRINUSE) {
        NET_LOG(LOG_ERR, "NET: IPv4 manual addr %s already in use on network (arp cache)\n",
                inet_addr_to_text(address).c_str());
        iface.ipv4_flags |= ipv4_addr_in_use;
    }
    return result == TM_ENOERROR && send_probes(iface, address, manual_probes);
}

// --- DHCP and BOOTP

void handle_first_answer(net_iface_ctxt &iface, int result)
{
    bool by_dhcp = iface.ipv4_pending_config == NET_IFACE_IPV4_CONFIGURED_DHCP;
    if (result == TM_ENOERROR) {
        net_iface_send_msg(NET_IFACE_MSG_IPV4_CONFIG_COMPLETE, iface);
    } else if (result == TM_ETIMEDOUT) {
        NET_LOG(LOG_NOTICE, "NET: IPv4 %s config timed out on %s\n", by_dhcp ? "DHCP" : "BOOTP",
                iface.name());
        give_up_method(iface, ipv4_timed_out);
    } else if (result == TM_EPERM && by_dhcp) {
        NET_LOG(LOG_NOTICE, "NET: IPv4 initial DHCP request was NAK'ed on %s\n", iface.name());
        give_up_method_after(pause_after_nak_ms, iface, ipv4_dhcp_nak);
    } else if (result == TM_EADDRINUSE && !by_dhcp) {
        NET_LOG(LOG_ERR,
                "NET: IPv4 BOOTP config failed on %s. A duplicate address is already in use.\n",
                iface.name());
        give_up_method(iface, ipv4_addr_in_use);
    } else {
        NET_LOG(LOG_ERR, "NET: unhandled boot_notify_rcode %d on %s\n", result, iface.name());
        give_up_method(iface, ipv4_internal_error);
    }
}

// The client asked beside a link-local address. The lease is given back, and obtained anew once
// that address has gone.
void handle_search_result(net_iface_ctxt &iface, int result)
{
    if (result == TM_ENOERROR)
        give_up_method(iface, ipv4_server_found);
    else
        ipv4_try_again_later(iface);
}

// The stack forgets the gateway with the old mask, so follow_router() comes next.
void follow_mask(const net_iface_ctxt &iface, const tm_boot_entry &lease)
{
    std::uint32_t mask = 0;
    tfGetNetMask(iface.treck_interface, &mask);
    if (lease.mask != mask)
        net_iface_check(iface, "tfFinishOpenInterface",
                        tfFinishOpenInterface(iface.treck_interface, lease.address, lease.mask));
}

void follow_router(const net_iface_ctxt &iface, std::uint32_t new_router)
{
    std::uint32_t gateway = 0;
    tfGetDefaultGateway(iface.treck_interface, &gateway);
    if (new_router == gateway)
        return;
    net_iface_check(iface, "tfDelDefaultGateway", tfDelDefaultGateway(iface.treck_interface),
                    TM_ENOENT);
    if (new_router != 0)
        net_iface_check(iface, "tfAddDefaultGateway",
                        tfAddDefaultGateway(iface.treck_interface, new_router));
}

void handle_renewal(net_iface_ctxt &iface, int result)
{
    if (result == TM_EPERM) {
        NET_LOG(LOG_NOTICE, "NET: IPv4 DHCP renew was NAK'ed on %s\n", iface.name());
        give_up_method(iface, ipv4_dhcp_nak);
    } else if (result == TM_ETIMEDOUT) {
        NET_LOG(LOG_NOTICE,
                "NET: IPv4 DHCP lease has expired on %s (renew failed).  Rebinding...\n",
                iface.name());
        give_up_method(iface, ipv4_lease_expired);
    } else if (result != TM_ENOERROR) {
        NET_LOG(LOG_ERR, "NET: unhandled boot_notify_rcode %d on %s\n", result, iface.name());
        give_up_method(iface, ipv4_internal_error);
    } else if (auto lease = tfDhcpUserGetBootEntry(iface.treck_interface)) {
        ipv4_note_lease(iface, *lease);
        net_iface_store_lease(iface, *lease);
        follow_mask(iface, *lease);
        follow_router(iface, lease->router);
    } else {
        NET_LOG(LOG_ERR, "NET: tfDhcpUserGetBootEntry failed on %s (renew)\n", iface.name());
        give_up_method(iface, ipv4_internal_error);
    }
}

// The client may have been stopped while this call waited for the lock.
void ipv4_boot_notify_func(tm_interface *interface, int result)
{
    net_iface_ctxt &iface = net_iface_from_treck_interface(interface);
    mutex_guard guard{iface.lock};
    if (iface.ipv4_cfg_state == IPV4_CONFIGURING && (iface.dhcp_started || iface.bootp_started))
        handle_first_answer(iface, result);
    else if (iface.ipv4_cfg_state == IPV4_CONFIGURED && iface.ipv4_tries_again)
        handle_search_result(iface, result);
    else if (iface.ipv4_cfg_state == IPV4_CONFIGURED && iface.dhcp_started)
        handle_renewal(iface, result);
    else
        NET_LOG(LOG_INFO, "NET: iface->ipv4_cfg_state ERROR!=====================\n");
}

bool set_boot_timing(const net_iface_ctxt &iface)
{
    auto set = [&](const char *call, tm_interface_option option, unsigned value) {
        return net_iface_check(iface, call,
                               tfInterfaceSetOptions(iface.treck_interface, option, value));
    };
    return set("tfInterfaceSetOptions.1", TM_DEV_OPTIONS_BOOT_TIMEOUT, boot_first_timeout_s) &&
           set("tfInterfaceSetOptions.2", TM_DEV_OPTIONS_BOOT_RETRIES, boot_sends);
}

// The client asks for the address that it had before.
bool set_dhcp_options(const net_iface_ctxt &iface)
{
    tm_interface *interface = iface.treck_interface;
    return net_iface_check(iface, "tfDhcpConfSet IPaddr",
                           tfDhcpConfSet(interface, net_iface_vars(iface).ipv4_addr)) &&
           ipv4_set_dhcp_hostname(iface) &&
           net_iface_check(iface, "tfDhcpConfSetOption 55",
                           tfDhcpConfSetOption(interface, option_wanted_options, wanted_options));
}

bool ipv4_start_dhcp(net_iface_ctxt &iface)
{
    net_log_step("NET: starting IPv4 DHCP config on %s\n", iface.name());
    iface.dhcp_started =
        set_boot_timing(iface) && set_dhcp_options(iface) && open_stack_interface(iface) &&
        net_iface_check(iface, "tfDhcpUserStart",
                        tfDhcpUserStart(iface.treck_interface, ipv4_boot_notify_func),
                        TM_EINPROGRESS);
    return iface.dhcp_started;
}

bool ipv4_start_bootp(net_iface_ctxt &iface)
{
    net_log_step("NET: starting IPv4 BOOTP config on %s\n", iface.name());
    iface.bootp_started =
        set_boot_timing(iface) && open_stack_interface(iface) &&
        net_iface_check(iface, "tfBootpUserStart",
                        tfBootpUserStart(iface.treck_interface, ipv4_boot_notify_func),
                        TM_EINPROGRESS);
    return iface.bootp_started;
}

// --- link-local

void log_candidate(const net_iface_ctxt &iface, const char *format, std::uint32_t address)
{
    auto octets = std::bit_cast<std::array<std::uint8_t, 4>>(address);
    net_log_step(format, octets[2], octets[3], iface.name());
}

bool ipv4_start_autoip(net_iface_ctxt &iface)
{
    net_log_step("NET: starting IPv4 auto-IP config on %s\n", iface.name());
    if (!open_stack_interface(iface))
        return false;
    std::uint32_t candidate = net_iface_vars(iface).ipv4_autoip_addr;  // 0 after a conflict
    if (candidate != 0)
        log_candidate(iface, "NET: attempting to reclaim previous auto-IP addr %d.%d on %s\n",
                      candidate);
    for (unsigned collisions = 1;; ++collisions) {
        if (candidate == 0) {
            candidate = tfAutoIPPickIpAddress();
            log_candidate(iface, "NET: attempting to claim new random auto-IP addr %d.%d on %s\n",
                          candidate);
        }
        int result = ipv4_start_collision_detect(iface, candidate);
        if (result == TM_ENOERROR)
            break;
        if (result != TM_EADDRINUSE)
            return false;
        if (collisions > most_cache_collisions) {
            NET_LOG(LOG_ERR,
                    "NET: IPv4 auto-IP config failed on %s: too many arp cache collisions!\n",
                    iface.name());
            return false;
        }
        NET_LOG(LOG_NOTICE, "NET: ARP cache collision on %s (cnt=%d). Retrying...\n", iface.name(),
                collisions);
        candidate = 0;
    }
    net_iface_store_var_ipv4_autoip_addr(iface, candidate);
    return send_probes(iface, candidate, autoip_probes);
}

void abandon_autoip_addr(net_iface_ctxt &iface)
{
    ipv4_cancel_collision_detect(iface);
    net_iface_store_var_ipv4_autoip_addr(iface, 0);
    if (iface.autoip_coll_cnt > most_quick_attempts)
        give_up_method_after(rate_limit_ms, iface, ipv4_addr_in_use);
    else
        give_up_method(iface, ipv4_addr_in_use);
}

// --- conflicts

void handle_probe_result(net_iface_ctxt &iface, const char *address, int result)
{
    if (result == TM_ENOERROR) {
        iface.autoip_coll_cnt = 0;
        net_iface_send_msg(NET_IFACE_MSG_IPV4_CONFIG_COMPLETE, iface);
        return;
    }
    // The conflict may come just after the probes have ended.
    net_iface_withdraw_msgs(iface, NET_IFACE_MSG_IPV4_CONFIG_COMPLETE,
                            NET_IFACE_MSG_IPV4_CONFIG_COMPLETE);
    if (result != TM_EADDRINUSE) {
        NET_LOG(LOG_ERR, "NET: unexpected error code %d reported to collision handler on %s\n",
                result, iface.name());
        give_up_method(iface, ipv4_internal_error);
    } else if (iface.ipv4_pending_config == NET_IFACE_IPV4_CONFIGURED_MANUAL) {
        NET_LOG(LOG_ERR, "NET: IPv4 manual addr %s already in use on %s network\n", address,
                iface.name());
        give_up_method(iface, ipv4_addr_in_use);
    } else {
        ++iface.autoip_coll_cnt;
        NET_LOG(LOG_NOTICE, "NET: IPv4 auto-IP addr %s already in use on %s network (cnt=%d)\n",
                address, iface.name(), iface.autoip_coll_cnt);
        abandon_autoip_addr(iface);
    }
}

// A link-local address is defended once, and given up the second time.
void handle_late_autoip_collision(net_iface_ctxt &iface, const char *address)
{
    ++iface.autoip_coll_cnt;
    NET_LOG(LOG_NOTICE, "NET: IPv4 auto-IP late collision detected for addr %s on %s (cnt=%d)\n",
            address, iface.name(), iface.autoip_coll_cnt);
    if (iface.autoip_coll_cnt == 1) {
        send_probes(iface, iface.ipv4_coll_detect_addr, autoip_probes);
        return;
    }
    NET_LOG(LOG_NOTICE, "NET: Exceeded max late collisions on %s. Reconfiguring auto-IP...\n",
            iface.name());
    iface.autoip_coll_cnt = 0;
    abandon_autoip_addr(iface);
}

// An address that the user or a server has chosen stays, and the status shows the conflict.
void handle_late_collision(net_iface_ctxt &iface, const char *address)
{
    if (iface.ipv4_pending_config == NET_IFACE_IPV4_CONFIGURED_AUTOIP) {
        handle_late_autoip_collision(iface, address);
        return;
    }
    if (iface.ipv4_flags & ipv4_addr_in_use)
        return;  // every ARP frame of the other station comes here
    iface.ipv4_flags |= ipv4_addr_in_use;
    if (iface.ipv4_pending_config == NET_IFACE_IPV4_CONFIGURED_MANUAL) {
        NET_LOG(LOG_ERR, "NET: IPv4 late collision detected for addr %s on %s\n", address,
                iface.name());
        ipv4_cancel_collision_detect(iface);
    } else {
        NET_LOG(LOG_ERR, "NET: Late collision detected for IPv4 addr %s on %s\n", address,
                iface.name());
    }
}

void ipv4_collision_notify_func(tm_interface *interface, std::uint32_t address, int result)
{
    net_iface_ctxt &iface = net_iface_from_treck_interface(interface);
    mutex_guard guard{iface.lock};
    if (address == iface.ipv4_checked_addr && result == TM_EADDRINUSE)
        iface.ipv4_checked_addr = 0;
    if (address != iface.ipv4_coll_detect_addr)
        return;
    std::string text = inet_addr_to_text(address);
    if (iface.ipv4_cfg_state == IPV4_CONFIGURING)
        handle_probe_result(iface, text.c_str(), result);
    else if (iface.ipv4_cfg_state == IPV4_CONFIGURED && result == TM_EADDRINUSE)
        handle_late_collision(iface, text.c_str());
}

}  // namespace

bool ipv4_start_method(net_iface_ctxt &iface, net_iface_ipv4_method method)
{
    static constexpr bool (*starts[])(net_iface_ctxt &) = {ipv4_start_manual, ipv4_start_dhcp,
                                                           ipv4_start_bootp, ipv4_start_autoip};
    return starts[method](iface);
}

bool ipv4_set_dhcp_hostname(const net_iface_ctxt &iface)
{
    char name[NET_IFACE_HOSTNAME_SIZE];
    net_iface_get_hostname(iface.treck_idx, name, sizeof name);
    return net_iface_check(iface, "tfUserSetFqdn", tfUserSetFqdn(iface.treck_interface, name)) &&
           net_iface_check(
               iface, "tfDhcpConfSetOption 12",
               tfDhcpConfSetOption(iface.treck_interface, option_host_name, as_byte_span(name)));
}

int ipv4_start_collision_detect(net_iface_ctxt &iface, std::uint32_t address)
{
    DBG_ASSERT(!iface.ipv4_coll_detect_addr);
    int result =
        tfUseCollisionDetection(iface.treck_interface, address, ipv4_collision_notify_func);
    if (result == TM_EALREADY)  // ipv4_begin_address_check() watches it
        result = TM_ENOERROR;
    net_iface_check(iface, "tfUseCollisionDetection", result, TM_EADDRINUSE);
    if (result == TM_ENOERROR)
        iface.ipv4_coll_detect_addr = address;
    return result;
}

void ipv4_cancel_collision_detect(net_iface_ctxt &iface)
{
    if (std::uint32_t address = std::exchange(iface.ipv4_coll_detect_addr, 0))
        tfCancelCollisionDetection(iface.treck_interface, address);
}

void ipv4_begin_address_check(net_iface_ctxt &iface, std::uint32_t address)
{
    mutex_guard guard{iface.lock};
    iface.ipv4_checked_addr = address;
    int result =
        tfUseCollisionDetection(iface.treck_interface, address, ipv4_collision_notify_func);
    if (result == TM_EADDRINUSE)  // the ARP cache knows the station that has it
        iface.ipv4_checked_addr = 0;
    else
        net_iface_check(iface, __func__, result, TM_EALREADY);
}

bool ipv4_end_address_check(net_iface_ctxt &iface, std::uint32_t address)
{
    mutex_guard guard{iface.lock};
    if (address != iface.ipv4_coll_detect_addr)
        tfCancelCollisionDetection(iface.treck_interface, address);
    bool is_claimed = iface.ipv4_checked_addr != address;
    iface.ipv4_checked_addr = 0;
    return is_claimed;
}

void ipv4_try_again_later(net_iface_ctxt &iface)
{
    iface.dhcp_started = false;  // the client stops when nobody answers
    iface.ipv4_tries_again = true;
    net_timer_restart_ms(iface.msg_timer_v4autoip, next_try_ms,
                         net_iface_msg_timer_func<NET_IFACE_MSG_IPV4_TRY_AGAIN>, &iface);
}

void ipv4_note_lease(net_iface_ctxt &iface, const tm_boot_entry &lease)
{
    iface.ipv4_lease_start = tcpip_time_ms();
    iface.ipv4_lease_length = lease.lease_ms;
}
