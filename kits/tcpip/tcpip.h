// tcpip.h: the TCP/IP stack: its start, its clock and its result codes.
//
//   address.h      addresses and their texts
//   sockets.h      TCP and UDP sockets
//   interface.h    interfaces and their drivers
//   ipv4.h         IPv4 addresses, conflict detection, DHCP and BOOTP
//   ipv6.h         IPv6 addresses, DHCPv6
//   resolver.h     DNS
//   diagnostics.h  ping, tables and counters
//
// The subfolders are private to the kit. Start reading them at stack/stack.h.
//
// Any kernel thread may call the stack. Interrupt handlers, timer callbacks and outside calls may
// not, except where a function says so. The stack has no thread of its own.
#pragma once

#include <cstdint>
#include <span>

// --- results

constexpr int TM_ENOERROR = 0;
constexpr int TM_EPERM = 201;   // refused
constexpr int TM_ENOENT = 202;  // no such entry
constexpr int TM_EINVAL = 222;
constexpr int TM_EMFILE = 224;
constexpr int TM_EPIPE = 232;
constexpr int TM_EWOULDBLOCK = 235;
constexpr int TM_EINPROGRESS = 236;
constexpr int TM_EALREADY = 237;
constexpr int TM_ENOTSOCK = 238;
constexpr int TM_EDESTADDRREQ = 239;
constexpr int TM_EMSGSIZE = 240;
constexpr int TM_ENOPROTOOPT = 242;
constexpr int TM_EOPNOTSUPP = 245;
constexpr int TM_EAFNOSUPPORT = 247;
constexpr int TM_EADDRINUSE = 248;
constexpr int TM_EADDRNOTAVAIL = 249;
constexpr int TM_ENETDOWN = 250;
constexpr int TM_ENETUNREACH = 251;
constexpr int TM_ECONNABORTED = 253;
constexpr int TM_ECONNRESET = 254;
constexpr int TM_ENOBUFS = 255;
constexpr int TM_EISCONN = 256;
constexpr int TM_ENOTCONN = 257;
constexpr int TM_ETIMEDOUT = 260;
constexpr int TM_ECONNREFUSED = 261;
constexpr int TM_EROUTEEXISTS = 265;
// 7000 plus the response code of a DNS server; there are more than these.
constexpr int TM_DNS_EFORMAT = 7001;
constexpr int TM_DNS_ESERVER = 7002;
constexpr int TM_DNS_ENAME = 7003;

const char *tcpip_strerror(int error);

// --- start

enum tm_start_option {
    TM_OPTION_TICK_LENGTH = 1,  // milliseconds for each tfTimerUpdate(); 100 unless set
    TM_OPTION_RANDOM_SEED = 3,  // mixed into the random numbers, e.g. the count of power cycles
};
// TM_EINVAL for a tick of 0 ms.
int tfInitTreckOptions(tm_start_option option, std::uint32_t value);

// Starts the stack with its interface "LOOPBACK" (index 1: 127.0.0.1 and ::1). A second call gives
// TM_EALREADY. Before the start, tfSocket() fails with TM_ENETDOWN.
int tfStartTreck();

// --- the clock, which one thread of the firmware drives

// Advances the stack's clock by one tick.
void tfTimerUpdate();
// Runs the timers that are due.
void tfTimerExecute();
// The stack's clock. It wraps after 49 days.
std::uint32_t tcpip_time_ms();

// Works before the start too.
void tcpip_random_bytes(std::span<std::uint8_t> bytes);
