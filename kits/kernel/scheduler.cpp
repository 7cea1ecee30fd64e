/*
 * Decides which thread owns the core and switches to it. Ready threads stand in one ring per
 * priority, with a bitmap of the rings in use; waiting threads stand in their object's list, and
 * alarms in a list sorted by due tick. Kernel calls first change these records through
 * make_ready(), make_unready() or wake(), and then call reschedule(), which compares the running
 * thread with the most urgent ready one. A thread that has to wait goes through wait_in(), which
 * gives up the core and returns once wake() has made the thread ready and its turn has come. The
 * tick advances time, fires alarms and ends time slices, but the switch that follows from it waits
 * until tx_irq_leave().
 */
#include "kits/kernel/scheduler.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "kits/kernel/start.h"
#include "kits/kernel/thread_core.h"
#include "machine/core/core.h"
#include "machine/core/memory.h"

namespace {

constexpr machine::nanoseconds kernel_call_time{100};
// The first page of RAM belongs to the exception vectors.
constexpr std::uint32_t first_free_offset = 4096;

struct {
    tx_thread *running = nullptr;
    tx_thread *ready[TX_PRIORITIES] = {};  // whose turn it is, by priority
    std::uint32_t ready_map = 0;           // bit n: a thread of priority n is ready
    bool turn_over = false;  // the running thread's turn has ended, though it is ready
    bool initialising = true;
    bool idle = false;
    unsigned interrupt_depth = 0;
    std::uint64_t ticks = 0;
    tx_alarm *alarms = nullptr;  // by due tick
} kernel;

// Only threads more urgent than this may take the core from the thread.
unsigned effective_threshold(const tx_thread &thread)
{
    // Smaller numbers are more urgent. A raised priority can pass the threshold: with threshold 5
    // and a priority raised from 5 to 2, only threads of priority 0 and 1 may preempt.
    return std::min(thread.threshold, thread.priority);
}

// The preempted thread whose threshold keeps the candidate out, or else the candidate.
tx_thread *preempted_before(tx_thread *candidate)
{
    // Clearing the lowest set bit visits the priorities from the most urgent on: 0b1010 gives 1,
    // then 3. Example: a thread of priority 10 and threshold 5 was preempted by one of priority 3,
    // which now waits. If a thread of priority 7 is ready, the preempted one still goes first,
    // since 7 >= 5.
    for (std::uint32_t rest = kernel.ready_map; rest != 0; rest &= rest - 1) {
        tx_thread *first = kernel.ready[std::countr_zero(rest)];
        tx_thread *thread = first;
        do {
            if (thread->core->preempted && candidate->priority >= effective_threshold(*thread))
                return thread;
            thread = thread->core->ready_next;
        } while (thread != first);
    }
    return candidate;
}

// The thread that should run now, or null.
tx_thread *choose()
{
    if (kernel.ready_map == 0)
        return nullptr;
    tx_thread *top = kernel.ready[std::countr_zero(kernel.ready_map)];
    tx_thread *running = kernel.running;
    // An equal priority doesn't take the core: against threshold 5, a thread of priority 5 has to
    // wait and one of priority 4 gets in. Once the turn is over, the threshold no longer holds the
    // core.
    bool stays = running && running->state == TX_READY && !kernel.turn_over &&
                 top->priority >= effective_threshold(*running);
    return stays ? running : preempted_before(top);
}

void run(tx_thread &next)
{
    tx_thread *previous = kernel.running;
    // Cleared even if the same thread goes on, or the ended turn would count against a later one.
    bool turn_over = std::exchange(kernel.turn_over, false);
    if (previous == &next)
        return;
    // Only a thread that lost the core amid its turn is marked. One that waits or was suspended
    // isn't ready, and one whose turn ended has no claim to go on.
    if (previous && previous->state == TX_READY)
        previous->core->preempted = !turn_over;
    // A preempted thread goes on with what was left of its slice; any other starts a full one.
    if (!std::exchange(next.core->preempted, false))
        next.slice_left = next.time_slice;
    // The records must be right before the switch, because the next thread goes on from its own
    // stack and not from here.
    kernel.running = &next;
    next.run_count += 1;
    next.core->context->switch_to();
}

// Nobody is ready: the core sleeps in the context that ran last.
tx_thread *wait_for_ready_thread()
{
    bool masked = machine::irq_masked();
    // With no running thread, the tick charges nobody's slice, and run() switches even if the
    // thread that ran last is the one to wake.
    kernel.running = nullptr;
    // Makes reschedule() return at once when an interrupt ends, so that the choice is left to this
    // function.
    kernel.idle = true;
    // The caller may have masked interrupts, but only an interrupt can make a thread ready now.
    machine::set_irq_masked(false);
    while (kernel.ready_map == 0)
        machine::wait_for_interrupt();
    kernel.idle = false;
    machine::restore_irq_mask(masked);
    return choose();
}

void hand_over()
{
    tx_thread *next = choose();
    // Unlike reschedule(), this checks nothing first, so it also serves a caller that can't go on.
    run(next ? *next : *wait_for_ready_thread());
}

void expire_wait(void *owner)
{
    auto &thread = *static_cast<tx_thread *>(owner);
    // wait_in() has stored the status for a timeout there beforehand, so it is handed back
    // unchanged. This runs in the tick's interrupt.
    wake(thread, thread.core->wait_status);
}

void remove_waiter(tx_thread &thread)
{
    tx_thread_core &core = *thread.core;
    tx_waiters *list = core.waits_in;
    // The thread is in no list. The links of a removed thread keep their old values, so only
    // `waits_in` tells.
    if (!list)
        return;
    if (core.wait_previous)
        core.wait_previous->core->wait_next = core.wait_next;
    else
        list->first = core.wait_next;
    if (core.wait_next)
        core.wait_next->core->wait_previous = core.wait_previous;
    else
        list->last = core.wait_previous;
    list->count -= 1;
    core.waits_in = nullptr;
}

void append_waiter(tx_waiters &list, tx_thread &thread)
{
    tx_thread_core &core = *thread.core;
    core.waits_in = &list;
    // New waiters go to the end whatever their priority, so the first in the list has waited
    // longest.
    core.wait_previous = list.last;
    core.wait_next = nullptr;
    if (list.last)
        list.last->core->wait_next = &thread;
    else
        list.first = &thread;
    list.last = &thread;
    list.count += 1;
}

}  // namespace

void kernel_call()
{
    machine::step(kernel_call_time);
}

bool may_wait()
{
    // An interrupt borrows the context of the running thread, so the depth must be checked as
    // well. A wait in the timer thread would hold up the callbacks of all other timers.
    return kernel.running && kernel.interrupt_depth == 0 && !kernel.initialising &&
           !tx_in_timer_thread();
}

void reschedule()
{
    // In an interrupt the switch is put off until the outermost tx_irq_leave(). During
    // initialisation threads only gather in the rings, and while the core is idle,
    // wait_for_ready_thread() makes the choice.
    if (kernel.interrupt_depth > 0 || kernel.initialising || kernel.idle)
        return;
    hand_over();
}

void make_ready(tx_thread &thread)
{
    tx_thread_core &core = *thread.core;
    tx_thread *&head = kernel.ready[thread.priority];
    if (!head) {
        // A thread alone in its ring points to itself, which is how make_unready() recognises the
        // last one.
        core.ready_next = core.ready_previous = &thread;
        head = &thread;
    } else {
        core.ready_next = head;
        // The head's predecessor is the ring's end, and must be read before it is overwritten.
        // With A and B in the ring and A at the head, C goes between B and A: the order is A, B,
        // C.
        core.ready_previous = head->core->ready_previous;
        core.ready_previous->core->ready_next = &thread;
        head->core->ready_previous = &thread;
    }
    kernel.ready_map |= 1u << thread.priority;
}

void make_unready(tx_thread &thread)
{
    tx_thread_core &core = *thread.core;
    // The ring is found by the priority, which therefore must not change while the thread is in
    // it.
    tx_thread *&head = kernel.ready[thread.priority];
    if (core.ready_next == &thread) {
        head = nullptr;
        kernel.ready_map &= ~(1u << thread.priority);
    } else {
        core.ready_next->core->ready_previous = core.ready_previous;
        core.ready_previous->core->ready_next = core.ready_next;
        if (head == &thread)
            head = core.ready_next;
    }
    // Leaving the ring gives up the turn, and with it the claim to keep others out.
    core.preempted = false;
}

void set_effective_priority(tx_thread &thread, unsigned priority)
{
    if (thread.state != TX_READY) {
        thread.priority = priority;
        return;
    }
    // make_unready() clears the mark, but a new priority doesn't end an interrupted turn. The
    // thread does go to the end of its new ring.
    bool preempted = thread.core->preempted;
    make_unready(thread);
    thread.priority = priority;
    make_ready(thread);
    thread.core->preempted = preempted;
}

tx_status wait_in(tx_waiters &list, tx_state state, const void *object, std::uint32_t ticks,
                  tx_status late)
{
    // A frame holds the caller's frame and the return address. Here the caller is the kernel call,
    // and its caller is the code that waits.
    auto own_frame = static_cast<void *const *>(__builtin_frame_address(0));
    // This holds only if the kernel call calls wait_in() directly; a helper in between would shift
    // `wait_address` by one call.
    auto call_frame = static_cast<void *const *>(own_frame[0]);

    tx_thread &thread = *kernel.running;
    make_unready(thread);
    append_waiter(list, thread);
    thread.state = state;
    thread.waits_for = object;
    thread.wait_address = call_frame[1];
    // The result is set for a timeout in advance; wake() replaces it if something else ends the
    // wait.
    thread.core->wait_status = late;
    thread.time_out.expire = expire_wait;
    thread.time_out.owner = &thread;
    if (ticks != TX_WAIT_FOREVER)
        set_alarm(thread.time_out, ticks);
    // Comes after the thread has joined the list, since the owner's priority is worked out from
    // the waiters.
    if (state == TX_MUTEX_SUSP)
        update_urgency(static_cast<const tx_mutex *>(object)->owner);
    // Returns only when this thread has been woken and chosen again, so the status must be read
    // afterwards.
    hand_over();
    return thread.core->wait_status;
}

void wake(tx_thread &thread, tx_status status)
{
    tx_thread_core &core = *thread.core;
    remove_waiter(thread);
    // Otherwise the alarm could later end a different wait of the same thread.
    clear_alarm(thread.time_out);
    core.wait_status = status;
    // A thread that stops waiting no longer raises the owner's priority.
    if (thread.state == TX_MUTEX_SUSP)
        update_urgency(static_cast<const tx_mutex *>(thread.waits_for)->owner);
    thread.waits_for = nullptr;
    thread.wait_address = nullptr;
    // The suspension asked for during the wait takes effect now. The status is kept, and wait_in()
    // returns it after tx_thread_resume().
    if (core.suspend_after_wait) {
        core.suspend_after_wait = false;
        thread.state = TX_SUSPENDED;
        return;
    }
    thread.state = TX_READY;
    make_ready(thread);
}

void wake_all(tx_waiters &list, tx_status status)
{
    // Each wake() takes the first waiter out, which ends the loop.
    while (list.first)
        wake(*list.first, status);
}

tx_thread *next_waiter(const tx_thread &thread)
{
    return thread.core->wait_next;
}

void set_alarm(tx_alarm &alarm, std::uint32_t ticks)
{
    clear_alarm(alarm);
    alarm.due = kernel.ticks + ticks;
    alarm.set = true;
    tx_alarm *previous = nullptr;
    tx_alarm *next = kernel.alarms;
    // Passing equal due ticks keeps alarms for the same tick in the order they were set. At tick
    // 100, an alarm in 5 ticks is due at 105 and goes behind others due at 105.
    while (next && next->due <= alarm.due) {
        previous = next;
        next = next->next;
    }
    alarm.previous = previous;
    alarm.next = next;
    if (previous)
        previous->next = &alarm;
    else
        kernel.alarms = &alarm;
    if (next)
        next->previous = &alarm;
}

void clear_alarm(tx_alarm &alarm)
{
    if (!alarm.set)
        return;
    alarm.set = false;
    if (alarm.previous)
        alarm.previous->next = alarm.next;
    else
        kernel.alarms = alarm.next;
    if (alarm.next)
        alarm.next->previous = alarm.previous;
}

tx_thread *tx_thread_identify()
{
    return kernel.running;
}

void tx_thread_relinquish()
{
    kernel_call();
    tx_thread *self = kernel.running;
    if (!may_wait())
        return;
    // Puts the caller last in its ring. If it is alone there, `ready_next` is the thread itself
    // and the head stays.
    kernel.ready[self->priority] = self->core->ready_next;
    kernel.turn_over = true;
    reschedule();
}

std::uint32_t tx_thread_ticks_left(const tx_thread &thread)
{
    return thread.time_out.set ? static_cast<std::uint32_t>(thread.time_out.due - kernel.ticks) : 0;
}

std::uint32_t tx_time_get()
{
    kernel_call();
    // The count is cut to 32 bits, so it wraps to 0 after 2^32 ticks, about 497 days at 10 ms
    // each.
    return static_cast<std::uint32_t>(kernel.ticks);
}

bool tx_initialising()
{
    return kernel.initialising;
}

bool tx_in_interrupt()
{
    return kernel.interrupt_depth > 0;
}

void tx_kernel_enter(void (*define)(void *))
{
    create_timer_thread();
    define(machine::ram().data() + first_free_offset);
    kernel.initialising = false;
    static machine::context boot;  // what runs now: switching needs a context to leave
    hand_over();
    __builtin_unreachable();  // the boot context is no thread, and never has its turn again
}

void tx_kernel_enter_as(tx_thread &caller, const char *name, unsigned priority,
                        void (*define)(void *))
{
    create_timer_thread();
    define(machine::ram().data() + first_free_offset);
    kernel.initialising = false;
    // The caller goes on where it is, and needs neither the new stack nor the new context.
    tx_thread_create(caller, name, nullptr, 0, 0, priority, priority, 0, false);
    machine::give_stack_back(caller.core->stack);
    caller.core->context.emplace();
    caller.state = TX_READY;
    make_ready(caller);
    kernel.running = &caller;
    machine::set_irq_masked(false);
    reschedule();
}

void tx_irq_enter()
{
    kernel.interrupt_depth += 1;
}

void tx_irq_leave()
{
    // Must come first, since reschedule() does nothing while the depth is above 0.
    kernel.interrupt_depth -= 1;
    reschedule();
}

void tx_tick_interrupt(std::uint32_t)
{
    kernel.ticks += 1;
    while (kernel.alarms && kernel.alarms->due <= kernel.ticks) {
        tx_alarm &alarm = *kernel.alarms;
        // Cleared before the call, because `expire` may set the same alarm again, as periodic
        // timers do.
        clear_alarm(alarm);
        alarm.expire(alarm.owner);
    }
    tx_thread *thread = kernel.running;
    // A slice of 0 means no time limit. The thread may also have been interrupted on its way into
    // a wait, when it is no longer ready.
    if (!thread || thread->time_slice == 0 || thread->state != TX_READY)
        return;
    // With a slice of 3, the count goes 2, 1, 0, and the third tick ends the turn.
    thread->slice_left -= 1;
    if (thread->slice_left > 0)
        return;
    thread->slice_left = thread->time_slice;
    // A thread that keeps out more urgent ones keeps its turn, too.
    if (thread->core->ready_next != thread && thread->threshold >= thread->priority) {
        // Only the head moves here; tx_irq_leave() makes the switch.
        kernel.ready[thread->priority] = thread->core->ready_next;
        kernel.turn_over = true;
    }
}
