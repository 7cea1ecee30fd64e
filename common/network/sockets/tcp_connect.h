// tcp_connect.h: connects to servers by name.
#pragma once

#include <cstdint>

// Looks the name up and connects to the first port that answers. Returns the socket, which blocks,
// or -1 when there is no such host, it refuses, or it doesn't answer in time. Dotted addresses are
// names too.
int tcp_connect(const char *host, std::uint16_t port, std::uint32_t timeout_ms);

// Whether that works.
bool tcp_can_connect(const char *host, std::uint16_t port, std::uint32_t timeout_ms);
