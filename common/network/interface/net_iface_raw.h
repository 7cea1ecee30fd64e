// net_iface_raw.h: the main interface as the raw sockets know it, under the name "dlan0".
#pragma once

void net_iface_raw_init();
// For link drivers that offer a received frame to the raw sockets.
int net_iface_raw_registration();
