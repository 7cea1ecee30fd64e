// net_timer.h: time-outs of the network code whose callbacks run in a thread, and that can keep
// counting while the printer sleeps.
//
// Any thread may start and cancel. Callbacks run in the thread "netTimer" with no lock held, up to
// 50 ms late; they may start and cancel timers, and must not wait long. At most 20 timers run at
// once: a 21st is a programming error.
#pragma once

#include <cstdint>

// A handle of a timer that has fired or was cancelled never names another timer.
using net_timer_handle_t = std::int32_t;
constexpr net_timer_handle_t NET_TIMER_INVALID_HANDLE = -1;
constexpr unsigned NET_TIMER_MAX_HANDLES = 20;

constexpr std::uint32_t NET_TIMER_FLAG_PERIODIC = 0x01;
constexpr std::uint32_t NET_TIMER_FLAG_SLEEP_PROOF = 0x10;  // time asleep counts too

using net_timer_func = void (*)(void *user_data);

// The time is at least one tick of 10 ms. Returns NET_TIMER_INVALID_HANDLE before net_utils_init().
net_timer_handle_t net_timer_start(std::uint32_t flags, std::uint32_t timer_ticks,
                                   net_timer_func expiration_func, void *user_data);
net_timer_handle_t net_timer_start_ms(std::uint32_t flags, std::uint32_t milliseconds,
                                      net_timer_func expiration_func, void *user_data);
// An invalid or stale handle is ignored. A callback that has begun isn't waited for.
void net_timer_cancel(net_timer_handle_t handle);

// Cancels the timer in `handle`, and puts a new sleep-proof one-shot timer there. Halts before
// net_utils_init().
void net_timer_restart_ms(net_timer_handle_t &handle, std::uint32_t milliseconds,
                          net_timer_func expiration_func, void *user_data);

// List the running timers in the log, or in a command's output.
void net_timer_dump();
void net_timer_dump_cmd();

// --- for the interface manager

// Makes timers usable.
void net_utils_init();
// Runs the timers that are due.
void net_timer_process();
