// host_identity.h: the printer's names, and the addresses that an interface has now, for the
// services that tell them to others.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "common/network/settings/service_settings.h"
#include "kits/tcpip/address.h"

struct host_identity {
    unsigned interface = 0;  // its index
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

// Each name service (mDNS, LLMNR, NetBIOS) stores here the name that it answers for now, such as
// "printer-2.local" when another host has "printer.local". Empty: none. Any thread may call.
void host_set_link_name(net_service service, const std::string &name);
// Whether it is one of these names. Case doesn't matter.
bool host_has_link_name(std::string_view name);
