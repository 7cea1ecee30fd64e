// dns.h: looks up IPv4 addresses and their names, with the main interface's DNS servers.
//
// Any thread may call. A look-up blocks it, for up to a minute when the servers fail. Addresses are
// in network byte order.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

// These return 0, or -1 when there is no answer.

// A dotted address stands for itself. Once `is_cancelled` is true, or the time is over, the look-up
// fails within a second. When a server reports a failure, the other one is asked, and the time
// begins anew. `is_cancelled` may be null.
int dns_resolve_hostname(const char *hostname, std::uint32_t *ipv4_addr,
                         const std::atomic<bool> *is_cancelled = nullptr,
                         std::uint32_t timeout_ms = UINT32_MAX);
// A name that is too long for the buffer is a failure.
int dns_resolve_address(std::uint32_t ipv4_addr, char *hostname, std::size_t hostname_len);

// Gives the interface's present servers to the TCP/IP stack. Call it before the stack looks up a
// name by itself.
void dns_set_servers();

// Comes before the first look-up. Calls dns_cmd_register().
void dns_init();
// Registers the command "dns".
void dns_cmd_register();
