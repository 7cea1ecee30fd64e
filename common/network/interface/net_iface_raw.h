// net_iface_raw.h: the main interface as the raw sockets know it, under the name "dlan0".
#pragma once

void net_iface_raw_init();
// The registration under which link drivers offer received frames to the raw sockets.
int net_iface_raw_registration();
