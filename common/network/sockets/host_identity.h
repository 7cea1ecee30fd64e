// host_identity.h: the printer's names, and the addresses that an interface has now, for the
// services that tell them to others.
#pragma once

#include <string>
#include <vector>

#include "kits/tcpip/address.h"

struct host_identity {
    unsigned interface = 0;
    std::string name;
    std::string domain;
    tm_mac_addr mac{};
    std::uint32_t ipv4 = 0;  // 0: none
    std::uint32_t ipv4_mask = 0;
    std::vector<tm_in6_addr> ipv6;  // the link-local one first

    bool operator==(const host_identity &) const = default;
};

// Has no addresses while the interface's link is down.
host_identity host_identity_on(unsigned interface);
// On the main interface.
host_identity current_host_identity();
