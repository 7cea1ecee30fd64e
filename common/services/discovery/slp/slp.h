// slp.h: a service agent of the Service Location Protocol, versions 1 (RFC 2165) and 2 (RFC 2608).
// It answers service and attribute requests for the raw port and LPD, in the default scope.
#pragma once

#include <cstdint>
#include <string>

#include "common/base/bytes/byte_reader.h"
#include "common/network/sockets/host_identity.h"
#include "kits/tcpip/address.h"

void net_slp_init();

// Switches the agent on again. Returns 0, or -1 when that couldn't be stored and holds for this run
// only.
int net_slp_var_restore_defaults();

// --- the product defines these

struct net_slp_oem_config_t {
    std::uint8_t multicast_ttl;
    std::uint32_t v1_group;  // multicast addresses, these two in network byte order
    std::uint32_t v2_group;
    tm_sockaddr ipv6_group;
    std::uint32_t port;
    std::uint32_t attr_reply_size;  // room for the attribute list, in bytes
    bool announce_enabled;          // without effect: the agent only answers
};

void net_slp_get_oem_config(net_slp_oem_config_t *config);

// The attribute list for a request of that version and sender. `self` has the addresses of the
// interface on which the request came.
std::string net_slp_config_get_attr_list(int version, const tm_sockaddr &from,
                                         const host_identity &self);

// Whether an attribute request names this device. `request` begins at its previous responders.
bool net_slp_config_url_match(byte_span request, const host_identity &self);
