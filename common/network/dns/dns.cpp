#include "common/network/dns/dns.h"

#include <string>

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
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

// From now on the other server is asked first.
void swap_servers()
{
    mutex_guard guard{dns.lock};
    dns.is_swapped = !dns.is_swapped;
    dns_set_servers();
}

// Every renewal of a lease may change the servers, so the stack gets them before each look-up.
template <typename LookUp>
bool resolve(LookUp look_up)
{
    dns_set_servers();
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
    if (*ipv4_addr != 0)
        return 0;
    bool is_found =
        resolve([&] { return tfDnsGetHostByName(hostname, ipv4_addr, is_cancelled, timeout_ms); });
    return is_found ? 0 : -1;
}

int dns_resolve_address(std::uint32_t ipv4_addr, char *hostname, std::size_t hostname_len)
{
    DBG_ASSERT_TEXT("NULL != hostname", hostname);
    DBG_ASSERT(ipv4_addr > 0);
    DBG_ASSERT(hostname_len > 0);
    hostname[0] = '\0';
    std::string name;
    bool is_found = resolve([&] { return tfDnsGetHostByAddr(ipv4_addr, &name); });
    if (!is_found || name.size() >= hostname_len)
        return -1;
    str_copy(hostname, hostname_len, name);
    return 0;
}

void dns_set_servers()
{
    mutex_guard guard{dns.lock};
    for (unsigned slot : {0u, 1u}) {
        unsigned which = dns.is_swapped ? 1 - slot : slot;
        std::uint32_t server;
        net_iface_get_ipv4_dns_addr(net_iface_main_index(), which, &server);
        int tr_res = tfDnsSetServer(server, slot);
        DBG_ASSERT(TM_ENOERROR == tr_res);
    }
}

void dns_init()
{
    tx_status res = tx_mutex_create(dns.lock, "dns", true);
    DBG_ASSERT(res == TX_SUCCESS);
    int tr_res = tfDnsInit();
    DBG_ASSERT(TM_ENOERROR == tr_res);
    dns_cmd_register();
}
