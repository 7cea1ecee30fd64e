// lan_host.h: an interface of the TCP/IP stack that sits directly on a cable, without a MAC.
//
// On the test LAN's second cable it is the printer's peer. It shares the printer's stack, so its
// sockets must be bound to it by name, and its ports must differ from the printer's.
#pragma once

#include "kits/tcpip/interface.h"
#include "machine/network/cable.h"

class lan_host {
public:
    // Adds the interface, closed, and starts its receive thread. The stack must have started.
    lan_host(const char *name, const tm_mac_addr &mac, machine::cable &cable);
    lan_host(const lan_host &) = delete;
    lan_host &operator=(const lan_host &) = delete;

    tm_interface *interface() const { return interface_; }
    // Opens it with an address of a /24 network.
    void configure(const char *address) const;
    // The multicast addresses that the stack last gave the driver.
    const std::vector<tm_mac_addr> &multicast_filter() const { return multicast_filter_; }

private:
    static lan_host &of(tm_interface *interface);
    static tm_driver driver();

    tm_mac_addr mac_;
    machine::cable &cable_;
    tm_interface *interface_;
    machine::frame received_;
    std::vector<tm_mac_addr> multicast_filter_;
};
