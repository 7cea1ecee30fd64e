#include "common/network/dns/dns.h"

#include <string>

#include "common/base/debug/assert.h"
#include "common/network/interface/net_iface.h"
#include "common/network/interface/net_iface_vars.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/address.h"
#include "kits/tcpip/resolver.h"

namespace {

struct {
    tx_mutex lock;
    bool is_swapped = false;  // the secondary server is asked first
} dns;

// Gives the stack the interface's servers, before each look-up, since every renewal of a lease may
// change them. `swap`: from now on the other one is asked first.
void set_servers(bool swap)
{
    mutex_guard guard{dns.lock};
    dns.is_swapped ^= swap;
    for (unsigned slot : {0u, 1u}) {
        std::uint32_t server;
        net_iface_get_ipv4_dns_addr(net_iface_main_index(), slot ^ dns.is_swapped, &server);
        int tr_res = tfDnsSetServer(server, slot);
        DBG_ASSERT(TM_ENOERROR == tr_res);
    }
}

// Consecutive failures alternate which server is asked first.
template <typename LookUp>
bool resolve(LookUp look_up)
{
    set_servers(false);
    int result = look_up();
    if (result == TM_DNS_ESERVER) {
        set_servers(true);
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

void dns_set_servers()
{
    set_servers(false);
}

void dns_init()
{
    tx_status res = tx_mutex_create(dns.lock, "dns", true);
    DBG_ASSERT(res == TX_SUCCESS);
    int tr_res = tfDnsInit();
    DBG_ASSERT(TM_ENOERROR == tr_res);
    dns_cmd_register();
}
