// dhcp_cmd.h: the command "dhcpd".
#pragma once

void dhcpd_cmd_register();
