// scheduler.h: what the kernel's own sources share.
#pragma once

#include "kits/kernel/kernel.h"

// --- the core's next owner

// Every kernel call begins with this: it takes a little time, and lets waiting interrupts in.
void kernel_call();
// Switches to a more urgent thread, if one has become ready.
void reschedule();
// Whether the caller may be made to wait.
bool may_wait();

void make_ready(tx_thread &thread);
void make_unready(tx_thread &thread);
// Changes the effective priority, whatever the thread's state.
void set_effective_priority(tx_thread &thread, unsigned priority);

// --- mutexes

// Raises the thread (if any) to the priority of the waiters of its mutexes, and propagates that to
// the owner of a mutex that it waits for.
void update_urgency(tx_thread *thread);
// Gives back all the mutexes of a thread that ends.
void release_mutexes(tx_thread &thread);

// --- waiting

// The running thread waits in `list` until wake() or the time-out. Returns what woke it, or `late`.
tx_status wait_in(tx_waiters &list, tx_state state, const void *object, std::uint32_t ticks,
                  tx_status late);
// Ends a thread's wait with a status. Its turn comes with the next reschedule().
void wake(tx_thread &thread, tx_status status);
void wake_all(tx_waiters &list, tx_status status);

// The buffer that a thread waiting on a queue sends from or receives into.
void *&wait_buffer(tx_thread &thread);

tx_thread *next_waiter(const tx_thread &thread);

// --- outside calls

// Detaches the thread's host thread. Returns whether a call is still running there, with data of
// the thread.
bool dismiss_worker(tx_thread &thread);

// --- alarms

void set_alarm(tx_alarm &alarm, std::uint32_t ticks);
void clear_alarm(tx_alarm &alarm);
void create_timer_thread();
