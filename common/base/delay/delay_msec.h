// delay_msec.h: waits of some milliseconds, and callbacks after them.
//
// All of them share one hardware timer. They start with the delay manager: see delay_mgr.h.
#pragma once

#include <cstdint>

#include "kits/kernel/kernel.h"

// Lets other threads run for so long. Returns the kernel's status.
tx_status delay_msec_blocking(std::uint32_t milliseconds);

struct delay_timer_t;

// Runs in the delay manager's thread, where a long callback makes all others late. It may start and
// cancel timers, and must not call delay_msec_blocking().
using delay_callback_t = void (*)(std::uintptr_t user_data);

// Has `callback` called once after that time, or again and again. Returns null when memory is
// short.
delay_timer_t *delay_msec_start(std::uint32_t msec, delay_callback_t callback,
                                std::uintptr_t user_data, bool repeat);

// From now on there is no callback, except for one that is running already. Only for a timer that
// repeats or hasn't expired: another one may be its owner's no more. Null is fine. Returns null,
// for the caller to keep in place of the timer.
delay_timer_t *delay_cancel(delay_timer_t *timer);
