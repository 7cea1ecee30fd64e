// net_iface_names.cpp: which host and domain names are valid, and which are in use.
#include <algorithm>

#include "common/network/interface/net_iface_ctxt.h"

namespace {

bool is_letter_or_digit(char ch)
{
    return (ch >= '0' && ch <= '9') || (ch >= 'A' && ch <= 'Z') || (ch >= 'a' && ch <= 'z');
}

// An empty name is valid: it stands for none.
bool is_valid(std::string_view name, bool allows_dots)
{
    auto may_end = [=](char ch) { return is_letter_or_digit(ch) || (allows_dots && ch == '.'); };
    auto is_allowed = [=](char ch) { return may_end(ch) || ch == '-' || ch == '_'; };
    return name.empty() || (is_letter_or_digit(name.front()) && may_end(name.back()) &&
                            std::ranges::all_of(name, is_allowed));
}

// --- what the servers have supplied. These names end up in web pages and packets.

std::string valid_hostname(const std::string &name)
{
    return net_iface_hostname_is_invalid(name) ? "" : name;
}

std::string valid_domain(const std::string &name)
{
    return net_iface_domain_is_invalid(name) ? "" : name;
}

std::string dhcpv4_hostname(const net_iface_ctxt &iface)
{
    auto lease = net_iface_lease(iface, NET_IFACE_IPV4_CONFIGURED_DHCP);
    return lease ? valid_hostname(lease->host_name) : "";
}

std::string dhcpv4_domain(const net_iface_ctxt &iface)
{
    auto lease = net_iface_lease(iface, NET_IFACE_IPV4_CONFIGURED_DHCP);
    return lease ? valid_domain(lease->domain_name) : "";
}

std::string dhcpv6_hostname(const net_iface_ctxt &iface)
{
    auto lease = tf6DhcpGetBootEntry(iface.treck_interface);
    return lease ? valid_hostname(lease->fqdn.substr(0, lease->fqdn.find('.'))) : "";
}

std::string dhcpv6_domain(const net_iface_ctxt &iface)
{
    auto lease = tf6DhcpGetBootEntry(iface.treck_interface);
    if (!lease)
        return "";
    std::size_t dot = lease->fqdn.find('.');
    if (dot != std::string::npos) {
        std::string domain = valid_domain(lease->fqdn.substr(dot + 1));
        if (!domain.empty())
            return domain;
    }
    return lease->domains.empty() ? "" : valid_domain(lease->domains.front());
}

// --- the names in use

struct name_in_use {
    net_iface_origin origin;
    std::string text;
};

// A source that has no name falls back to the manual one, and that to the default.
name_in_use choose(net_iface_origin wanted, const std::string &supplied, const char *manual,
                   const char *fallback)
{
    if (!supplied.empty())
        return {wanted, supplied};
    if (wanted != NET_IFACE_ORIGIN_DEFAULT && manual[0] != '\0')
        return {NET_IFACE_ORIGIN_MANUAL, manual};
    return {NET_IFACE_ORIGIN_DEFAULT, fallback};
}

name_in_use hostname_of(const net_iface_ctxt &iface)
{
    net_iface_perm_vars_t vars = net_iface_vars(iface);
    std::string supplied;
    if (vars.hostname_origin == NET_IFACE_ORIGIN_DHCPV4)
        supplied = dhcpv4_hostname(iface);
    else if (vars.hostname_origin == NET_IFACE_ORIGIN_DHCPV6)
        supplied = dhcpv6_hostname(iface);
    char fallback[NET_IFACE_HOSTNAME_SIZE];
    net_iface_get_default_hostname(fallback, sizeof fallback);
    return choose(vars.hostname_origin, supplied, vars.hostname, fallback);
}

name_in_use domain_of(const net_iface_ctxt &iface)
{
    net_iface_perm_vars_t vars = net_iface_vars(iface);
    std::string supplied;
    if (vars.domain_origin == NET_IFACE_ORIGIN_DHCPV4)
        supplied = dhcpv4_domain(iface);
    else if (vars.domain_origin == NET_IFACE_ORIGIN_DHCPV6)
        supplied = dhcpv6_domain(iface);
    return choose(vars.domain_origin, supplied, vars.domain, "");
}

}  // namespace

bool net_iface_hostname_is_invalid(std::string_view hostname)
{
    return !is_valid(hostname, false);
}

bool net_iface_domain_is_invalid(std::string_view domain)
{
    return !is_valid(domain, true);
}

int net_iface_get_hostname_origin(unsigned index, net_iface_origin *origin)
{
    return net_iface_query(index, origin, [](auto &iface) { return hostname_of(iface).origin; });
}

int net_iface_get_domain_origin(unsigned index, net_iface_origin *origin)
{
    return net_iface_query(index, origin, [](auto &iface) { return domain_of(iface).origin; });
}

int net_iface_get_hostname(unsigned index, char *hostname, std::size_t size)
{
    return net_iface_query_text(index, hostname, size,
                                [](auto &iface) { return hostname_of(iface).text; });
}

int net_iface_get_domain(unsigned index, char *domain, std::size_t size)
{
    return net_iface_query_text(index, domain, size,
                                [](auto &iface) { return domain_of(iface).text; });
}

int net_iface_get_dhcpv4_hostname(unsigned index, char *hostname, std::size_t size)
{
    return net_iface_query_text(index, hostname, size, dhcpv4_hostname);
}

int net_iface_get_dhcpv4_domain(unsigned index, char *domain, std::size_t size)
{
    return net_iface_query_text(index, domain, size, dhcpv4_domain);
}

int net_iface_get_dhcpv6_hostname(unsigned index, char *hostname, std::size_t size)
{
    return net_iface_query_text(index, hostname, size, dhcpv6_hostname);
}

int net_iface_get_dhcpv6_domain(unsigned index, char *domain, std::size_t size)
{
    return net_iface_query_text(index, domain, size, dhcpv6_domain);
}
