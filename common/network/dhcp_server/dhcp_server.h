// dhcp_server.h: gives addresses to the guests of the printer's own Wi-Fi network (RFC 2131).
//
//     dhcp_settings   what is stored
//     leases          who has which address
//     requests        what a client is answered
//     dhcp_server     the thread with the socket
//     dhcp_cmd        the command "dhcpd"
//
// Leases outlive a stop of the server, but not of the printer. So for the first lease time after
// the printer's start it confirms whatever free address a client says it has.
//
// The link of that network starts the server when it opens, and stops it when it closes.
#pragma once

#include <functional>

struct dhcpd_lease;

// Loads the settings, and registers their OIDs and the command.
void DHCPD_Server_Init();

// Starts the server with the stored settings, after stopping one that runs. If they have it
// switched off, this only switches it on there, so that the next call starts it.
void DHCPD_Server_Start();
// Returns when the server has ended. Does nothing without one.
void dhcpd_server_stop();

// A server that can't use its settings or open its socket soon ends by itself.
bool dhcpd_server_is_running();

// Gives the running server the stored reservations.
void dhcpd_load_reservations();

// Calls `visit` for each address that is offered or in use, in order. The leases are locked
// meanwhile.
void dhcpd_for_each_lease(const std::function<void(const dhcpd_lease &)> &visit);
