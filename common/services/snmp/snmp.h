// snmp.h: a read-only SNMP agent, versions 1 and 2c, with MIB-II, the Host Resources MIB, the
// Printer MIB and an enterprise subtree. Its community is in service_settings.h.
#pragma once

#include <cstddef>
#include <cstdint>

void net_snmp_init();

struct net_snmp_config {
    std::uint16_t port = 161;
    std::size_t longest_response = 1472;  // what an IPv4 frame has room for
    std::uint32_t enterprise = 32473;     // the number that RFC 5612 keeps for examples
};

// The product defines this, and may change the defaults.
void net_snmp_oem_config(net_snmp_config *config);
