// llmnr.h: answers link-local multicast name queries (RFC 4795) for the host name.
#pragma once

void net_llmnr_init();
