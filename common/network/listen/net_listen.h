// net_listen.h: opens the TCP port of a server.
#pragma once

#include <cstdint>

#include "kits/tcpip/sockets.h"

// Returns a socket that listens over IPv4 and IPv6, and on which tfAccept() never waits.
// `on_client` is called when there is a connection to accept, which is one whose client has spoken:
// silent ones cost no more than a place in the backlog. Returns -1 after a failure, which is logged
// under `name` unless the printer has no network.
int net_listen(const char *name, std::uint16_t port, tm_socket_callback on_client,
               void *user = nullptr);
