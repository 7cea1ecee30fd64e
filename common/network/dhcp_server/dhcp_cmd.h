// dhcp_cmd.h: the command "dhcpd", and what only it needs of the server.
#pragma once

#include <functional>

struct dhcpd_lease;

void dhcpd_cmd_register();

// Calls `visit` for each address that is offered or in use, in order. The leases are locked
// meanwhile.
void dhcpd_for_each_lease(const std::function<void(const dhcpd_lease &)> &visit);
