/*
 * Gathers the printer's names and an interface's current addresses into a host_identity, afresh at
 * each call, so a caller who keeps one must ask again to notice a change. Separately, it holds the
 * link names that the name services store, one per service, under a lock of their own.
 */
#include "common/network/sockets/host_identity.h"

#include <algorithm>
#include <map>

#include "common/base/text/str.h"
#include "common/network/interface/net_iface.h"
#include "kits/kernel/guards.h"

namespace {

struct {
    tx_mutex lock{.name = "link names", .inherit = true};
    std::map<net_service, std::string> by_service;
} link_names;

std::vector<tm_in6_addr> ipv6_addresses(unsigned index)
{
    net_ipv6_addr address;
    net_iface_get_ipv6_link_local_addr(index, &address);
    // Without a link-local address the list stays empty, and preferred addresses aren't looked
    // for. This keeps the link-local one first in every list that isn't empty.
    if (address.is_zero())
        return {};
    std::vector<tm_in6_addr> all{address.addr};
    net_iface_ipv6_handle handle = nullptr;
    int result = net_iface_get_ipv6_preferred_addr(index, &address, &handle);
    while (result == NET_IFACE_OK && handle) {
        all.push_back(address.addr);
        // The handle is both the place to continue from and the result. The walk ends with an
        // error or a null handle.
        result = net_iface_get_ipv6_next_preferred_addr(index, &address, &handle, handle);
    }
    return all;
}

}  // namespace

host_identity current_host_identity()
{
    return host_identity_on(net_iface_main_index());
}

host_identity host_identity_on(unsigned interface)
{
    host_identity self{.interface = interface};
    char name[NET_IFACE_HOSTNAME_SIZE] = "", domain[NET_IFACE_DOMAINNAME_SIZE] = "";
    // The names are those of the main interface, whichever interface was asked for.
    net_iface_get_hostname(net_iface_main_index(), name, sizeof name);
    net_iface_get_domain(net_iface_main_index(), domain, sizeof domain);
    self.name = name;
    self.domain = domain;
    net_iface_get_phys_addr(self.mac.data(), self.mac.size());
    // Names and MAC address are already filled in, so they are there even without a link.
    if (!net_iface_is_link_up(self.interface))
        return self;

    bool has_ipv4 = false, has_ipv6 = false;
    net_iface_get_ipv4_configured(self.interface, &has_ipv4);
    net_iface_get_ipv6_local_configured(self.interface, &has_ipv6);
    if (has_ipv4) {
        net_iface_get_ipv4_addr(self.interface, &self.ipv4);
        net_iface_get_ipv4_subnet_mask(self.interface, &self.ipv4_mask);
    }
    if (has_ipv6)
        self.ipv6 = ipv6_addresses(self.interface);
    return self;
}

void host_set_link_name(net_service service, const std::string &name)
{
    mutex_guard guard{link_names.lock};
    // Replaces the service's former name. An empty one stays in the map as an entry that matches
    // nothing.
    link_names.by_service[service] = name;
}

bool host_has_link_name(std::string_view name)
{
    mutex_guard guard{link_names.lock};
    return std::ranges::any_of(link_names.by_service, [=](const auto &each) {
        // Without the check for an empty name, it would match a service that has stored none.
        return !name.empty() && str_equal_nocase(each.second, name);
    });
}
