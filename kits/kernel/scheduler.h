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

// Enter a thread in the ready list, or remove it. Its state is the caller's to set, and nothing is
// switched before reschedule().
void make_ready(tx_thread &thread);
void make_unready(tx_thread &thread);
// Changes the effective priority, whatever the thread's state.
void set_effective_priority(tx_thread &thread, unsigned priority);

// --- mutexes

// Sets the effective priority of the thread (if any) anew, from its own and those of the waiters of
// its mutexes. Goes on with the owner of the mutex that it waits for.
void update_urgency(tx_thread *thread);
// Gives back all the mutexes of a thread that ends.
void release_mutexes(tx_thread &thread);

// --- waiting

// The running thread waits in `list` until wake(), whose status this returns, or until `ticks` have
// passed: then it returns `late`. `object` is what the thread's `waits_for` shows.
tx_status wait_in(tx_waiters &list, tx_state state, const void *object, std::uint32_t ticks,
                  tx_status late);
// Ends a thread's wait with a status. Its turn comes with the next reschedule().
void wake(tx_thread &thread, tx_status status);
void wake_all(tx_waiters &list, tx_status status);

// The thread behind this one in the list where it waits, or null.
tx_thread *next_waiter(const tx_thread &thread);

// --- outside calls

// Detaches the thread's host thread, if it has one. Returns whether a call is still running there,
// which may use the thread's stack.
bool dismiss_worker(tx_thread &thread);

// --- alarms

// Has the tick's interrupt call `alarm.expire` once, in `ticks`. An alarm that was set is set anew.
void set_alarm(tx_alarm &alarm, std::uint32_t ticks);
void clear_alarm(tx_alarm &alarm);
void create_timer_thread();
