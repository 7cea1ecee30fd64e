// delay_msec.h: waits of some milliseconds, and callbacks after them.
//
// All of them share one hardware timer. They work once the delay manager has started
// (delay_mgr.h).
#pragma once

#include <cstdint>

#include "kits/kernel/kernel.h"

// Blocks the calling thread for that time, which is rounded up to kernel ticks above 500 ms.
// Returns the kernel's status.
tx_status delay_msec_blocking(std::uint32_t milliseconds);

struct delay_timer_t;

// Runs in the delay manager's thread, where a long callback makes all others late. It may start and
// cancel timers, and must not call delay_msec_blocking().
using delay_callback_t = void (*)(std::uintptr_t user_data);

// Calls `callback` after that time, once or periodically. Returns null when memory is short.
// Without a time or a callback, the firmware halts.
delay_timer_t *delay_msec_start(std::uint32_t msec, delay_callback_t callback,
                                std::uintptr_t user_data, bool repeat);

// Cancels a timer; a callback that is already running still finishes. A one-shot timer that has
// expired must not be cancelled, since it may have been reused. Accepts null, and returns null for
// the caller to store.
delay_timer_t *delay_cancel(delay_timer_t *timer);
