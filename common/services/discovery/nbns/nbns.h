// nbns.h: the NetBIOS name service (RFC 1002). It registers the host name, with the WINS server if
// there is one and else by broadcast, defends it, and answers name and node status queries.
#pragma once

void net_nbns_init();

// Registers the current host name in place of the old one. Doesn't wait. `iface_enum` is ignored.
void nbns_name_reregister(unsigned iface_enum);
