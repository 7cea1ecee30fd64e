// mdns.h: announces the printer's name and services with multicast DNS (RFC 6762) and DNS-SD
// (RFC 6763). The product says which services there are: see mdns_config.h.
#pragma once

void net_mdns_init();

// Has every service announced again, with its current values. Doesn't wait.
void mdns_force_reregistration();

// Switches the responder on, with the default service name. Returns 0, or -1 when the switch
// couldn't be stored and holds for this run only.
int net_mdns_var_restore_defaults();
