#include "common/network/dns/dns.h"

#include <string>

#include "common/base/debug/assert.h"
#include "common/network/interface/net_iface.h"
#include "common/network/interface/net_iface_vars.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/address.h"
#include "kits/tcpip/resolver.h"

namespace {

constexpr unsigned primary = 0;
constexpr unsigned secondary = 1;

struct {
    tx_mutex lock;
    bool has_ipv4 = false;
    bool has_ipv6_local = false;
    bool is_swapped = false;  // the last retry put the secondary server first
} dns;

void set_servers(std::uint32_t first, std::uint32_t second)
{
    int tr_res = tfDnsSetServer(first, 0);
    DBG_ASSERT(TM_ENOERROR == tr_res);
    tr_res = tfDnsSetServer(second, 1);
    DBG_ASSERT(TM_ENOERROR == tr_res);
}

// Whether every enabled protocol has been configured.
bool servers_are_ready(unsigned index)
{
    bool uses_ipv4, uses_ipv6;
    net_iface_get_var_ipv4_enabled(index, &uses_ipv4);
    net_iface_get_var_ipv6_enabled(index, &uses_ipv6);
    return (uses_ipv4 || uses_ipv6) && (!uses_ipv4 || dns.has_ipv4) &&
           (!uses_ipv6 || dns.has_ipv6_local);
}

void follow_interface(std::uint32_t events, std::uintptr_t)
{
    mutex_guard guard{dns.lock};
    unsigned index = net_iface_main_index();
    if (events & NET_IFACE_EVENT_IPV4)
        net_iface_get_ipv4_configured(index, &dns.has_ipv4);
    if (events & NET_IFACE_EVENT_IPV6_LOCAL)
        net_iface_get_ipv6_local_configured(index, &dns.has_ipv6_local);

    std::uint32_t first, second;
    if (!servers_are_ready(index) ||
        net_iface_get_ipv4_dns_addr(index, primary, &first) != NET_IFACE_OK)
        return;
    net_iface_get_ipv4_dns_addr(index, secondary, &second);
    set_servers(first, second);
}

// Consecutive failures alternate which server is asked first.
void swap_servers()
{
    unsigned index = net_iface_main_index();
    std::uint32_t first, second;
    net_iface_get_ipv4_dns_addr(index, primary, &first);
    if (net_iface_get_ipv4_dns_addr(index, secondary, &second) != NET_IFACE_OK)
        return;
    dns.is_swapped = !dns.is_swapped && second != 0;
    if (dns.is_swapped)
        std::swap(first, second);
    set_servers(first, second);
}

template <typename LookUp>
bool resolve(LookUp look_up)
{
    int result = look_up();
    if (result == TM_DNS_ESERVER) {
        swap_servers();
        result = look_up();
    }
    return result == TM_ENOERROR;
}

}  // namespace

int dns_resolve_hostname(const char *hostname, std::uint32_t *ipv4_addr,
                         const std::atomic<bool> *is_cancelled, std::uint32_t timeout_ms)
{
    DBG_ASSERT_TEXT("NULL != hostname", hostname);
    DBG_ASSERT_TEXT("NULL != ipv4_addr", ipv4_addr);
    *ipv4_addr = inet_addr_or_zero(hostname);
    auto look_up = [&] {
        return tfDnsGetHostByName(hostname, ipv4_addr, is_cancelled, timeout_ms);
    };
    return *ipv4_addr != 0 || resolve(look_up) ? 0 : -1;
}

int dns_resolve_address(std::uint32_t ipv4_addr, char *hostname, std::size_t hostname_len)
{
    DBG_ASSERT_TEXT("NULL != hostname", hostname);
    DBG_ASSERT(ipv4_addr > 0);
    DBG_ASSERT(hostname_len > 0);
    hostname[0] = '\0';
    std::string name;
    if (!resolve([&] { return tfDnsGetHostByAddr(ipv4_addr, &name); }) ||
        name.size() >= hostname_len)
        return -1;
    hostname[name.copy(hostname, name.size())] = '\0';
    return 0;
}

void dns_init()
{
    tx_status res = tx_mutex_create(dns.lock, "dns", true);
    DBG_ASSERT(res == TX_SUCCESS);
    int tr_res = tfDnsInit();
    DBG_ASSERT(TM_ENOERROR == tr_res);
    net_iface_register_event_cb(net_iface_main_index(),
                                NET_IFACE_EVENT_IPV4 | NET_IFACE_EVENT_IPV6_LOCAL, follow_interface,
                                0);
    dns_cmd_register();
}
