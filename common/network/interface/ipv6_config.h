// ipv6_config.h: IPv6 on an open interface. The caller holds the interface's lock.
//
// The stack forms and checks the addresses. The interface keeps a record of each, and a list of the
// usable ones other than the link-local one, the best first. The stack's number of an address among
// those of its interface is the multihome index.
#pragma once

#include "common/network/interface/net_iface_ctxt.h"

// --- ipv6_config.cpp: the states and the DHCPv6 client

void ipv6_open_interface(net_iface_ctxt &iface);
// The state stays IPV6_CLOSING until the DHCPv6 client has stopped.
void ipv6_close_interface(net_iface_ctxt &iface);
// Ignores the messages that aren't IPv6's.
void ipv6_handle_message(net_iface_ctxt &iface, net_iface_msg_type_t type);

// --- ipv6_addresses.cpp: the records

// The stack's callback. It takes the lock itself.
void ipv6_addr_notify_func(tm_interface *interface, unsigned multihome_idx,
                           const tm_in6_addr &address, tm_6_address_event event);
// These two concern the addresses from that multihome index on.
void ipv6_addr_update_lifetimes(net_iface_ctxt &iface, unsigned first_multihome_idx);
void ipv6_addr_forget(net_iface_ctxt &iface, unsigned first_multihome_idx = 0);
