// mdns_zone.h: the records that the printer publishes.
#pragma once

#include <vector>

#include "common/network/dns/dns_message.h"
#include "common/network/sockets/host_identity.h"
#include "common/services/discovery/mdns/mdns_config.h"

// In a record's class: it replaces all others of its name and type. Only unique records have it.
constexpr std::uint16_t mdns_cache_flush = 0x8000;

using mdns_zone = std::vector<dns_record>;

struct mdns_names {
    std::string host;
    std::string instance;  // of all services

    bool operator==(const mdns_names &) const = default;
};

dns_name mdns_host_name(const mdns_names &names);

// Empty when the host has no address.
mdns_zone mdns_build_zone(const mdns_names &names, const host_identity &self,
                          const net_mdns_oem_callbacks &product);

inline bool mdns_is_unique(const dns_record &record)
{
    return record.dns_class & mdns_cache_flush;
}

// Whether they are equal but for the time to live and the cache-flush bit.
bool mdns_same_record(const dns_record &a, const dns_record &b);

// The record that says which types a unique name has, and thereby which it hasn't.
dns_record mdns_negative_record(const mdns_zone &zone, const dns_name &name);
