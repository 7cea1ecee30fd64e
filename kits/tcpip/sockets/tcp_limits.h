// tcp_limits.h: the listen backlog, and limits for the connections that have no socket.
//
// Debian's lwIP has neither, so the kit looks at each segment before lwIP does.
#pragma once

#include <cstdint>

namespace tcpip {

// So many may be half open, as many closed but not finished, and as many in TIME_WAIT. The oldest
// ones go first.
constexpr unsigned most_socketless_connections = 256;

void start_tcp_limits();

// Enforces those limits. Call it before each new connection, in either direction.
void make_room_for_connection();

// Whether a connection has this port of ours, also one that has outlived its socket.
bool tcp_port_is_in_use(std::uint16_t port);

}  // namespace tcpip
