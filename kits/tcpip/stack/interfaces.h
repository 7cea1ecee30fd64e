// interfaces.h: an interface's record, and the list of them.
#pragma once

#include <list>
#include <string>

#include "kits/tcpip/interface.h"
#include "kits/tcpip/stack/lwip.h"

struct tm_interface {
    netif lwip{};  // its `state` points back to this record
    std::string name;
    std::uintptr_t word = 0;
};

namespace tcpip {

constexpr unsigned loopback_index = 1;

// In the order of their indexes.
std::list<tm_interface> &interfaces();
void add_loopback_interface();
// Adds the record, and has `set_up` fill in its netif.
tm_interface &add_interface(const char *name, netif_init_fn set_up);

inline tm_interface &interface_of(const netif *lwip)
{
    return *static_cast<tm_interface *>(lwip->state);
}

// The interface that has this address, or null.
tm_interface *owner_of(const ip_addr_t &address);

// Where multicasts go when a socket names no interface; may be null.
tm_interface *&default_multicast_interface(int family);

}  // namespace tcpip
