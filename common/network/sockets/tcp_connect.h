// tcp_connect.h: connects to servers by name.
#pragma once

#include <atomic>
#include <cstdint>

// Looks the name up, which may be a dotted address, and connects to that port. Returns the socket,
// or -1 when there is no such host, or it refuses or doesn't answer in time. The socket blocks;
// sending fails when the server takes nothing for as long.
//
// Once `is_cancelled` is true, this fails within a second, whatever it waits for. It may be null.
int tcp_connect(const char *host, std::uint16_t port, std::uint32_t timeout_ms,
                const std::atomic<bool> *is_cancelled = nullptr);

// Whether tcp_connect() succeeds now. Closes the connection again.
bool tcp_can_connect(const char *host, std::uint16_t port, std::uint32_t timeout_ms,
                     const std::atomic<bool> *is_cancelled = nullptr);
