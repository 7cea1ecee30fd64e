// thread.cpp: threads from their creation to their end.
#include "kits/kernel/kernel.h"
#include "kits/kernel/scheduler.h"
#include "kits/kernel/thread_core.h"
#include "machine/core/memory.h"

namespace {

// Threads in order of creation, linked in a circle; null if there are none.
tx_thread *created_ring = nullptr;

void enter_ring(tx_thread &thread)
{
    if (!created_ring) {
        created_ring = thread.created_next = thread.created_previous = &thread;
        return;
    }
    // The new thread goes between the last and the first, which is the ring's end.
    thread.created_next = created_ring;
    thread.created_previous = created_ring->created_previous;
    thread.created_previous->created_next = &thread;
    created_ring->created_previous = &thread;
}

void leave_ring(tx_thread &thread)
{
    thread.created_next->created_previous = thread.created_previous;
    thread.created_previous->created_next = thread.created_next;
    // A thread alone in the ring is its own neighbour, so removing it leaves the ring empty.
    if (created_ring == &thread)
        created_ring = thread.created_next == &thread ? nullptr : thread.created_next;
}

// Searches the ring, since the caller may have reset the record of a thread that still exists.
bool is_created(const tx_thread &thread)
{
    const tx_thread *other = created_ring;
    while (other && other != &thread)
        other = other->created_next == created_ring ? nullptr : other->created_next;
    return other;
}

// What runs on a thread's stack from the beginning to the end.
void run_thread(void *argument)
{
    tx_thread &self = *static_cast<tx_thread *>(argument);
    self.core->entry(self.core->argument);
    // Done while the thread is still in its ready ring: a priority change for a thread marked
    // TX_READY takes it out of the ring and puts it back, which would fail after make_unready().
    release_mutexes(self);
    make_unready(self);
    self.state = TX_COMPLETED;
    reschedule();  // never returns
}

bool ended(const tx_thread &thread)
{
    return thread.state == TX_COMPLETED || thread.state == TX_TERMINATED;
}

}  // namespace

tx_status tx_thread_create(tx_thread &thread, const char *name, tx_entry entry,
                           std::uintptr_t argument, std::uint32_t stack_size, unsigned priority,
                           unsigned threshold, std::uint32_t time_slice, bool auto_start)
{
    kernel_call();
    // Must precede the reset below, which would wipe the links of a thread still in the rings.
    if (is_created(thread))
        return TX_OBJECT_ERROR;
    // A threshold may equal the priority or be more urgent: priority 10 accepts thresholds 0 to
    // 10.
    if (priority >= TX_PRIORITIES || threshold > priority)
        return TX_PRIORITY_ERROR;
    thread = {};
    thread.name = name;
    thread.priority = thread.own_priority = priority;
    thread.threshold = threshold;
    thread.time_slice = thread.slice_left = time_slice;
    // The record owns its core until tx_thread_delete() frees it.
    thread.core = new tx_thread_core;
    thread.core->entry = entry;
    thread.core->argument = argument;
    auto stack = thread.core->stack = machine::take_stack(stack_size);
    thread.core->context.emplace(stack, run_thread, &thread);
    thread.stack_start = reinterpret_cast<std::uint8_t *>(stack.data());
    thread.stack_size = static_cast<std::uint32_t>(stack.size());
    enter_ring(thread);
    // tx_thread_resume() starts only a suspended thread. If the new thread is more urgent, it may
    // run before this call returns.
    thread.state = TX_SUSPENDED;
    return auto_start ? tx_thread_resume(thread) : TX_SUCCESS;
}

tx_status tx_thread_delete(tx_thread &thread)
{
    kernel_call();
    if (!thread.core)
        return TX_OBJECT_ERROR;
    // A thread that hasn't ended may still run on the stack given back below.
    if (!ended(thread))
        return TX_DELETE_ERROR;
    leave_ring(thread);
    // If an outside call still runs, it may use the stack, so the stack isn't given back.
    if (!dismiss_worker(thread))
        machine::give_stack_back(thread.core->stack);
    delete thread.core;
    // A null core is how the other calls recognise a deleted thread.
    thread.core = nullptr;
    return TX_SUCCESS;
}

tx_status tx_thread_terminate(tx_thread &thread)
{
    kernel_call();
    if (!thread.core || ended(thread))
        return TX_THREAD_ERROR;
    // Any other state is a wait. wake() takes the thread out of the object's list, clears its
    // alarm and updates a mutex owner's priority. With the flag cleared it leaves the thread
    // ready, and make_unready() below then removes it.
    if (thread.state != TX_READY && thread.state != TX_SUSPENDED) {
        thread.core->suspend_after_wait = false;
        wake(thread, TX_DELETED);
    }
    release_mutexes(thread);
    if (thread.state == TX_READY)
        make_unready(thread);
    thread.state = TX_TERMINATED;
    // Doesn't return if the thread has terminated itself.
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_thread_suspend(tx_thread &thread)
{
    kernel_call();
    if (!thread.core || ended(thread))
        return TX_THREAD_ERROR;
    if (thread.state == TX_READY) {
        make_unready(thread);
        thread.state = TX_SUSPENDED;
        // A thread that suspends itself stops here until another resumes it.
        reschedule();
    } else if (thread.state != TX_SUSPENDED) {
        // The wait goes on, with its timeout, and wake() suspends the thread when it ends.
        thread.core->suspend_after_wait = true;
    }
    return TX_SUCCESS;
}

tx_status tx_thread_resume(tx_thread &thread)
{
    kernel_call();
    if (!thread.core || ended(thread))
        return TX_THREAD_ERROR;
    if (thread.state == TX_SUSPENDED) {
        thread.state = TX_READY;
        make_ready(thread);
        reschedule();
    } else {
        // Takes back a suspension that was to follow the wait; the wait itself isn't cut short.
        thread.core->suspend_after_wait = false;
    }
    return TX_SUCCESS;
}

tx_status tx_thread_sleep(std::uint32_t ticks)
{
    kernel_call();
    if (!may_wait())
        return TX_WAIT_ERROR;
    if (ticks == 0)
        return TX_SUCCESS;
    // wait_in() needs a list, though sleepers wait for no object. The alarm is the normal end, so
    // the timeout counts as success. Sleeping 1 tick lasts until the next tick, which may be
    // anything up to 10 ms.
    static tx_waiters sleepers;
    return wait_in(sleepers, TX_SLEEP, nullptr, ticks, TX_SUCCESS);
}

tx_status tx_thread_priority_change(tx_thread &thread, unsigned priority, unsigned *old_priority)
{
    kernel_call();
    if (!thread.core)
        return TX_OBJECT_ERROR;
    if (priority >= TX_PRIORITIES)
        return TX_PRIORITY_ERROR;
    if (old_priority)
        *old_priority = thread.own_priority;
    // The threshold follows the priority, so one set earlier by tx_thread_preemption_change() is
    // lost.
    thread.own_priority = thread.threshold = priority;
    // The effective priority may stay more urgent than the new one while waiters for the thread's
    // mutexes raise it.
    update_urgency(&thread);
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_thread_preemption_change(tx_thread &thread, unsigned threshold,
                                      unsigned *old_threshold)
{
    kernel_call();
    if (!thread.core)
        return TX_OBJECT_ERROR;
    if (threshold > thread.own_priority)
        return TX_PRIORITY_ERROR;
    if (old_threshold)
        *old_threshold = thread.threshold;
    thread.threshold = threshold;
    // A looser threshold may let in a thread that was kept out: if priority 10 goes from threshold
    // 5 to 10, a ready thread of priority 7 takes the core.
    reschedule();
    return TX_SUCCESS;
}

tx_thread *tx_thread_created_ring()
{
    return created_ring;
}

const void *tx_thread_stack_pointer(const tx_thread &thread)
{
    const void *saved = thread.core ? thread.core->context->stack_pointer() : nullptr;
    // Without a saved pointer, the answer is this call's own frame, which lies on the caller's
    // stack.
    return saved ? saved : __builtin_frame_address(0);
}

const void *tx_thread_frame(const tx_thread &thread)
{
    return thread.core ? thread.core->context->frame() : nullptr;
}
