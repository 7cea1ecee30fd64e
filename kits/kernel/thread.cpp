#include <algorithm>

#include "kits/kernel/kernel.h"
#include "kits/kernel/scheduler.h"
#include "kits/kernel/thread_core.h"
#include "machine/core/memory.h"

namespace {

tx_thread *created_ring = nullptr;

void enter_ring(tx_thread &thread)
{
    if (!created_ring) {
        created_ring = thread.created_next = thread.created_previous = &thread;
        return;
    }
    thread.created_next = created_ring;
    thread.created_previous = created_ring->created_previous;
    thread.created_previous->created_next = &thread;
    created_ring->created_previous = &thread;
}

void leave_ring(tx_thread &thread)
{
    thread.created_next->created_previous = thread.created_previous;
    thread.created_previous->created_next = thread.created_next;
    if (created_ring == &thread)
        created_ring = thread.created_next == &thread ? nullptr : thread.created_next;
}

// What runs on a thread's stack from the beginning to the end.
void run_thread(void *argument)
{
    tx_thread &self = *static_cast<tx_thread *>(argument);
    self.core->entry(self.core->argument);
    make_unready(self);
    self.state = TX_COMPLETED;
    reschedule();
}

bool ended(const tx_thread &thread)
{
    return thread.state == TX_COMPLETED || thread.state == TX_TERMINATED;
}

// The most urgent priority among the thread's own and those that wait for its mutexes.
unsigned urgency(const tx_thread &thread)
{
    unsigned priority = thread.own_priority;
    for (const tx_mutex *mutex = thread.core->owned; mutex; mutex = mutex->next_owned) {
        for (const tx_thread *waiter = mutex->waiters.first; waiter; waiter = next_waiter(*waiter))
            priority = std::min(priority, waiter->priority);
    }
    return priority;
}

// The owner of the mutex, and whoever keeps that one waiting, become as urgent as `thread`.
void lend_priority(const tx_mutex *mutex, unsigned priority)
{
    while (mutex && mutex->inherit && mutex->owner && mutex->owner->priority > priority) {
        tx_thread &owner = *mutex->owner;
        set_effective_priority(owner, priority);
        mutex =
            owner.state == TX_MUTEX_SUSP ? static_cast<const tx_mutex *>(owner.waits_for) : nullptr;
    }
}

void own(tx_mutex &mutex, tx_thread &thread)
{
    mutex.owner = &thread;
    mutex.count = 1;
    if (mutex.inherit) {
        mutex.next_owned = thread.core->owned;
        thread.core->owned = &mutex;
        set_effective_priority(thread, urgency(thread));
    }
}

void disown(tx_mutex &mutex)
{
    tx_thread &owner = *mutex.owner;
    mutex.owner = nullptr;
    mutex.count = 0;
    if (!mutex.inherit)
        return;
    tx_mutex **link = &owner.core->owned;
    while (*link != &mutex)
        link = &(*link)->next_owned;
    *link = mutex.next_owned;
    set_effective_priority(owner, urgency(owner));
}

// Who gets a free mutex: the first that came, or with inheritance the most urgent.
tx_thread *successor(const tx_mutex &mutex)
{
    tx_thread *chosen = mutex.waiters.first;
    if (!chosen || !mutex.inherit)
        return chosen;
    for (tx_thread *waiter = chosen; waiter; waiter = next_waiter(*waiter)) {
        if (waiter->priority < chosen->priority)
            chosen = waiter;
    }
    return chosen;
}

}  // namespace

tx_status tx_thread_create(tx_thread &thread, const char *name, tx_entry entry,
                           std::uintptr_t argument, std::uint32_t stack_size, unsigned priority,
                           unsigned threshold, std::uint32_t time_slice, bool auto_start)
{
    kernel_call();
    if (thread.core)
        return TX_OBJECT_ERROR;
    if (priority >= TX_PRIORITIES || threshold > priority)
        return TX_PRIORITY_ERROR;
    thread = {};
    thread.name = name;
    thread.priority = thread.own_priority = priority;
    thread.threshold = threshold;
    thread.time_slice = thread.slice_left = time_slice;
    thread.core = new tx_thread_core;
    thread.core->entry = entry;
    thread.core->argument = argument;
    auto stack = thread.core->stack = machine::take_stack(stack_size);
    thread.core->context.emplace(stack, run_thread, &thread);
    thread.stack_start = reinterpret_cast<std::uint8_t *>(stack.data());
    thread.stack_size = static_cast<std::uint32_t>(stack.size());
    enter_ring(thread);
    thread.state = TX_SUSPENDED;
    return auto_start ? tx_thread_resume(thread) : TX_SUCCESS;
}

tx_status tx_thread_delete(tx_thread &thread)
{
    kernel_call();
    if (!thread.core)
        return TX_OBJECT_ERROR;
    if (!ended(thread))
        return TX_DELETE_ERROR;
    leave_ring(thread);
    machine::give_stack_back(thread.core->stack);
    delete thread.core;
    thread.core = nullptr;
    return TX_SUCCESS;
}

tx_status tx_thread_terminate(tx_thread &thread)
{
    kernel_call();
    if (!thread.core || ended(thread))
        return TX_THREAD_ERROR;
    if (thread.state != TX_READY && thread.state != TX_SUSPENDED) {
        thread.core->suspend_after_wait = false;
        wake(thread, TX_DELETED);
    }
    if (thread.state == TX_READY)
        make_unready(thread);
    thread.state = TX_TERMINATED;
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
        reschedule();
    } else if (thread.state != TX_SUSPENDED) {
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
    thread.own_priority = thread.threshold = priority;
    set_effective_priority(thread, urgency(thread));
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
    return saved ? saved : __builtin_frame_address(0);
}

const void *tx_thread_frame(const tx_thread &thread)
{
    return thread.core ? thread.core->context->frame() : nullptr;
}

tx_status tx_mutex_create(tx_mutex &mutex, const char *name, bool inherit)
{
    kernel_call();
    mutex = {};
    mutex.name = name;
    mutex.inherit = inherit;
    return TX_SUCCESS;
}

tx_status tx_mutex_delete(tx_mutex &mutex)
{
    kernel_call();
    if (mutex.owner)
        disown(mutex);
    wake_all(mutex.waiters, TX_DELETED);
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_mutex_get(tx_mutex &mutex, std::uint32_t wait)
{
    kernel_call();
    tx_thread *self = tx_thread_identify();
    if (!self || tx_in_interrupt())
        return tx_initialising() ? TX_SUCCESS : TX_WAIT_ERROR;  // at first nobody else exists
    if (mutex.owner == self) {
        mutex.count += 1;
        return TX_SUCCESS;
    }
    if (!mutex.owner) {
        own(mutex, *self);
        return TX_SUCCESS;
    }
    if (wait == TX_NO_WAIT)
        return TX_NOT_AVAILABLE;
    if (!may_wait())
        return TX_WAIT_ERROR;
    lend_priority(&mutex, self->priority);
    tx_status status = wait_in(mutex.waiters, TX_MUTEX_SUSP, &mutex, wait, TX_NOT_AVAILABLE);
    // Who gave up no longer makes the owner more urgent.
    if (status != TX_SUCCESS && mutex.inherit && mutex.owner)
        set_effective_priority(*mutex.owner, urgency(*mutex.owner));
    return status;
}

tx_status tx_mutex_put(tx_mutex &mutex)
{
    kernel_call();
    tx_thread *self = tx_thread_identify();
    if (!self || tx_in_interrupt())
        return tx_initialising() ? TX_SUCCESS : TX_NOT_OWNED;
    if (mutex.owner != self)
        return TX_NOT_OWNED;
    if (--mutex.count > 0)
        return TX_SUCCESS;
    disown(mutex);
    if (tx_thread *next = successor(mutex)) {
        wake(*next, TX_SUCCESS);
        own(mutex, *next);
    }
    reschedule();
    return TX_SUCCESS;
}
