// tcp_limits.h: the listen backlog, and limits for the connections that have no socket.
//
// Debian's lwIP has neither, so the kit looks at each segment before lwIP does.
#pragma once

namespace tcpip {

// Of each kind: half open, closed but not finished, and in TIME_WAIT. The oldest ones go first.
constexpr unsigned most_socketless_connections = 256;

void start_tcp_limits();

}  // namespace tcpip
