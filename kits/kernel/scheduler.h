// scheduler.h: what the kernel's own sources share.
#pragma once

#include "kits/kernel/kernel.h"

// --- the core's next owner

// Every kernel call begins with this: it takes a little time, and lets waiting interrupts in.
void kernel_call();
// Hands the core over when a more urgent thread has become ready.
void reschedule();
// Whether the caller may be made to wait.
bool may_wait();

void make_ready(tx_thread &thread);
void make_unready(tx_thread &thread);
// Changes the priority that counts, wherever the thread stands.
void set_effective_priority(tx_thread &thread, unsigned priority);

// --- mutexes

// Makes the thread (if any) as urgent as those who wait for its mutexes, and passes that on to
// whoever keeps it waiting.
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

// A message in passing, for the thread that waits in a queue: where it reads from or writes to.
void *&wait_buffer(tx_thread &thread);

tx_thread *next_waiter(const tx_thread &thread);

// --- outside calls

// Lets the thread's host thread go. Returns whether a call goes on there, with what the thread
// handed it.
bool dismiss_worker(tx_thread &thread);

// --- alarms

void set_alarm(tx_alarm &alarm, std::uint32_t ticks);
void clear_alarm(tx_alarm &alarm);
void create_timer_thread();
