// sntp.h: keeps other modules' free-running clocks in step with a time server (RFC 4330).
//
// It sets no clock: it only tells how each relates to the server's. Without a registered clock it
// sends nothing. Any thread may call; an `int` result is 0, or -1 for a failure. Times are seconds
// since 1900.
//
// Until sntp_set_server() has succeeded, each request looks the default server up. A server that
// doesn't answer is asked again after two seconds, and then at twice the interval each time.
#pragma once

#include <cstdint>
#include <string>

constexpr unsigned MAX_CLOCKS = 8;

// Returns the clock's reading in ticks.
using sntp_clock_function = std::uint64_t (*)();

// Registers a clock, which gets a handle, and asks the server. `update_notify` may be null. It runs
// in "netApp" after each update.
int sntp_register_clock(std::uint16_t ticks_per_second, sntp_clock_function clock,
                        void (*update_notify)(), std::uint8_t *clock_handle);
// Asks the server now, and takes the answer as a new epoch. Until then sntp_get_time() fails. Does
// nothing, and returns 0, while the printer has no IPv4 address.
int sntp_resync_clock(std::uint8_t clock_handle);
// Has the clock updated at the next poll.
int sntp_request_update(std::uint8_t clock_handle);

// The server's time now, by that clock. Fails until the first update.
int sntp_get_time(std::uint8_t clock_handle, double *seconds);
// The clock's reading and the server's time at the first update (its epoch), and at the latest.
// Before the first update, these and the next two succeed, and the value is 0.
int sntp_get_clock_epoch(std::uint8_t clock_handle, std::uint64_t *ticks);
int sntp_get_epoch_time(std::uint8_t clock_handle, double *time);
int sntp_get_last_update_ticks(std::uint8_t clock_handle, std::uint64_t *ticks);
int sntp_get_last_update_time(std::uint8_t clock_handle, double *time);
// How far the clock fell behind between the last two updates, and since the epoch.
int sntp_get_offset(std::uint8_t clock_handle, double *seconds);
int sntp_get_drift(std::uint8_t clock_handle, double *seconds);

// Looks the name up at once. Only its first 16 characters are kept.
int sntp_set_server(const char *host_name);
std::string sntp_get_server();
// The port is in network byte order.
int sntp_set_port(std::uint16_t port);
int sntp_get_port(std::uint16_t *port);
// The time between two polls in seconds, 15 at least.
int sntp_set_update_interval(std::uint32_t seconds);
int sntp_get_update_interval(std::uint32_t *update_time);

// Registers the client with "netApp".
void net_sntp_init();
