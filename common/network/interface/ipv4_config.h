// ipv4_config.h: how an open interface obtains and keeps its IPv4 address. The caller holds the
// interface's lock.
//
// The allowed methods are tried in turn: manual, DHCP, BOOTP, link-local (auto-IP). Each ends with
// NET_IFACE_MSG_IPV4_CONFIG_COMPLETE, or with NET_IFACE_MSG_IPV4_CONFIG_RETRY for the next one.
//
// A DHCP server may start later than the printer, or be away for a while, and whoever has taken the
// static address may leave. So an interface without an address tries again once a minute, and one
// with a link-local address looks for a DHCP server.
#pragma once

#include "common/network/interface/net_iface_ctxt.h"

// --- ipv4_config.cpp: the states

void ipv4_open_interface(net_iface_ctxt &iface);
void ipv4_close_interface(net_iface_ctxt &iface);
// Ignores the messages that aren't IPv4's.
void ipv4_handle_message(net_iface_ctxt &iface, net_iface_msg_type_t type);

// --- ipv4_methods.cpp: the four methods, and what the stack reports of them

// Returns whether the method is running.
bool ipv4_start_method(net_iface_ctxt &iface, net_iface_ipv4_method method);
// Has the DHCP client name the host name in use in its next request. Returns false when the stack
// refuses.
bool ipv4_set_dhcp_hostname(const net_iface_ctxt &iface);
// Returns the stack's result: TM_EADDRINUSE when the ARP cache holds the address.
int ipv4_start_collision_detect(net_iface_ctxt &iface, std::uint32_t address);
void ipv4_cancel_collision_detect(net_iface_ctxt &iface);
// Watches another address too, beside the own one. The second call ends that, and returns whether
// another station has claimed the address. These two take the lock themselves.
void ipv4_begin_address_check(net_iface_ctxt &iface, std::uint32_t address);
bool ipv4_end_address_check(net_iface_ctxt &iface, std::uint32_t address);
// Sends NET_IFACE_MSG_IPV4_TRY_AGAIN in a minute.
void ipv4_try_again_later(net_iface_ctxt &iface);
// Notes when the lease ends.
void ipv4_note_lease(net_iface_ctxt &iface, const tm_boot_entry &lease);
