#include "common/services/discovery/mdns/mdns_zone.h"

#include <algorithm>

#include "common/base/text/str.h"
#include "common/services/airprint/airprint.h"

namespace {

constexpr std::uint32_t host_ttl_s = 120;  // of records that hold the host's name or address
constexpr std::uint32_t other_ttl_s = 4500;
constexpr std::uint16_t unique = dns_class_internet | mdns_cache_flush;
constexpr std::uint16_t shared = dns_class_internet;
constexpr std::size_t longest_txt_string = 255;

std::string txt_data(const char *type, const net_mdns_oem_callbacks &product)
{
    std::string rdata, text;
    const net_mdns_txt_entry_t *entries;
    unsigned sets = 0;
    if (airprint_mdns_txt_get_entries(type, &entries) > 0)
        product.get_txt_rdata(type, &rdata);
    else
        product.get_txt_set_count(type, &sets);
    for (unsigned set = 0; set < sets; ++set) {
        for (unsigned index = 0; product.get_txt_string(type, set, index, &text) == 0; ++index)
            mdns_txt_append(rdata, text);
    }
    if (rdata.empty())
        mdns_txt_append(rdata, "");  // a TXT record has at least one string
    return rdata;
}

void add_service(mdns_zone &zone, const mdns_names &names, const net_mdns_service_t &service,
                 const net_mdns_oem_callbacks &product)
{
    std::string domain = std::string{"."} + service.domain;
    dns_name type{service.service_type + domain};
    dns_name instance{names.instance, type};
    std::string priority_weight_port{
        0, 0, 0, 0, static_cast<char>(service.port >> 8), static_cast<char>(service.port)};
    zone.push_back({instance, dns_srv, unique, host_ttl_s,
                    priority_weight_port + mdns_host_name(names).wire()});
    zone.push_back(
        {instance, dns_txt, unique, other_ttl_s, txt_data(service.service_type, product)});
    zone.push_back({type, dns_ptr, shared, other_ttl_s, instance.wire()});
    zone.push_back(
        {dns_name{"_services._dns-sd._udp" + domain}, dns_ptr, shared, other_ttl_s, type.wire()});

    unsigned subtypes = 0;
    product.get_subtype_count(service.service_type, &subtypes);
    for (unsigned index = 0; index < subtypes; ++index) {
        const char *subtype;
        if (product.get_subtype(service.service_type, index, &subtype) == 0)
            zone.push_back(
                {{subtype, {"_sub", type}}, dns_ptr, shared, other_ttl_s, instance.wire()});
    }
}

}  // namespace

void mdns_txt_append(std::string &rdata, std::string_view text)
{
    text = str_cut_utf8(text, longest_txt_string);
    rdata += static_cast<char>(text.size());
    rdata += text;
}

dns_name mdns_host_name(const mdns_names &names)
{
    return {names.host, dns_name{"local"}};
}

mdns_zone mdns_build_zone(const mdns_names &names, const host_identity &self,
                          const net_mdns_oem_callbacks &product)
{
    mdns_zone zone;
    dns_name host = mdns_host_name(names);
    if (self.ipv4 != 0) {
        dns_name reverse{inet_addr_to_text(__builtin_bswap32(self.ipv4)) + ".in-addr.arpa"};
        zone.push_back({host, dns_a, unique, host_ttl_s, dns_address_data(self.ipv4)});
        zone.push_back({reverse, dns_ptr, unique, host_ttl_s, host.wire()});
    }
    for (const tm_in6_addr &address : self.ipv6)
        zone.push_back({host, dns_aaaa, unique, host_ttl_s, dns_address_data(address)});
    if (zone.empty())
        return zone;

    for (unsigned index = 0;; ++index) {
        net_mdns_service_t service;
        const int result = product.get_service(index, &service);
        if (result == NET_MDNS_NO_SUCH_ITEM)
            return zone;
        if (result == 0)
            add_service(zone, names, service, product);
    }
}

bool mdns_same_record(const dns_record &a, const dns_record &b)
{
    return a.type == b.type && a.name == b.name &&
           (a.type == dns_ptr ? str_equal_nocase(a.data, b.data) : a.data == b.data);
}

dns_record mdns_negative_record(const mdns_zone &zone, const dns_name &name)
{
    std::string types;  // a bit for each, from the left
    for (const dns_record &record : zone) {
        if (record.name != name)
            continue;
        types.resize(std::max<std::size_t>(types.size(), record.type / 8 + 1));
        types[record.type / 8] |= static_cast<char>(0x80 >> record.type % 8);
    }
    // The next name, which is this one, and block 0 of the types (those below 256) with its length.
    return {name, dns_nsec, unique, host_ttl_s,
            name.wire() + '\0' + static_cast<char>(types.size()) + types};
}
