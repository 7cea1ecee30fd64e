// mutex.cpp: mutexes, and the priorities that their owners inherit.
#include <algorithm>

#include "kits/kernel/guards.h"
#include "kits/kernel/scheduler.h"
#include "kits/kernel/thread_core.h"
#include "machine/core/bus.h"

namespace {

// The highest priority among the thread's own and those of the threads that wait for its mutexes.
unsigned urgency(const tx_thread &thread)
{
    unsigned priority = thread.own_priority;
    for (const tx_mutex *mutex = thread.core->owned; mutex; mutex = mutex->next_owned) {
        // Without inheritance a mutex lends nothing, however urgent its waiters are.
        if (!mutex->inherit)
            continue;
        // Looks at the waiters' effective priorities, so what was lent to a waiter is lent on: a
        // waiter of own priority 18 that has inherited 5 raises the owner to 5.
        for (const tx_thread *waiter = mutex->waiters.first; waiter; waiter = next_waiter(*waiter))
            priority = std::min(priority, waiter->priority);
    }
    return priority;
}

// The mutex must have no owner, since its one link can be in only one thread's list. Threads that
// still wait for it count towards the new owner's priority at once.
void own(tx_mutex &mutex, tx_thread &thread)
{
    mutex.owner = &thread;
    mutex.count = 1;
    mutex.next_owned = thread.core->owned;
    thread.core->owned = &mutex;
    if (mutex.waiters.first)
        update_urgency(&thread);
}

// The mutex must have an owner and be in that owner's list, as the walk doesn't look for the end.
// The priority is worked out after the unlinking, so the owner loses what this mutex lent it and
// keeps what its others lend.
void disown(tx_mutex &mutex)
{
    tx_thread &owner = *mutex.owner;
    mutex.owner = nullptr;
    mutex.count = 0;
    tx_mutex **link = &owner.core->owned;
    while (*link != &mutex)
        link = &(*link)->next_owned;
    *link = mutex.next_owned;
    if (mutex.waiters.first)
        update_urgency(&owner);
}

// The next owner of a mutex: the first waiter, or with inheritance the most urgent one.
tx_thread *successor(const tx_mutex &mutex)
{
    tx_thread *chosen = mutex.waiters.first;
    if (!chosen || !mutex.inherit)
        return chosen;
    for (tx_thread *waiter = chosen; waiter; waiter = next_waiter(*waiter)) {
        // Strictly less, so that among equals the one that has waited longest wins: of 20, 18, 18
        // the first 18 is chosen.
        if (waiter->priority < chosen->priority)
            chosen = waiter;
    }
    return chosen;
}

void pass_on(tx_mutex &mutex)
{
    disown(mutex);
    if (tx_thread *next = successor(mutex)) {
        // Wakes before own(), which then sees only the waiters that are left and doesn't count the
        // new owner among them.
        wake(*next, TX_SUCCESS);
        own(mutex, *next);
    }
}

}  // namespace

// Follows the chain of owners: if A waits for B's mutex and B for C's, a change of A's urgency
// reaches B and then C. It stops at the first thread whose priority stays the same, or that waits
// for no mutex, since nothing changes beyond it.
void update_urgency(tx_thread *thread)
{
    while (thread) {
        unsigned priority = urgency(*thread);
        if (priority == thread->priority)
            return;
        set_effective_priority(*thread, priority);
        if (thread->state != TX_MUTEX_SUSP)
            return;
        thread = static_cast<const tx_mutex *>(thread->waits_for)->owner;
    }
}

// Each pass takes the head off the list, so the loop ends. Nested holds count for nothing here: a
// mutex that was got three times is passed on at once.
void release_mutexes(tx_thread &thread)
{
    while (thread.core->owned)
        pass_on(*thread.core->owned);
}

mutex_guard::mutex_guard(tx_mutex &mutex) : mutex_{mutex}
{
    if (tx_status status = tx_mutex_get(mutex, TX_WAIT_FOREVER))
        machine::report_misuse("kernel", "the mutex \"%s\" can't be held here: status %u",
                               mutex.name ? mutex.name : "", status);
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
    // Not pass_on(): nobody is to inherit a deleted mutex, and all its waiters return with
    // TX_DELETED.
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
        // Every nested get needs a put of its own; only the one that brings the count to 0 passes
        // the mutex on.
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
    // When this returns TX_SUCCESS the thread is the owner already, because pass_on() called own()
    // for it, so nothing needs to be tried again.
    return wait_in(mutex.waiters, TX_MUTEX_SUSP, &mutex, wait, TX_NOT_AVAILABLE);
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
    pass_on(mutex);
    // The woken thread may be more urgent than the caller, whose own priority may just have
    // dropped.
    reschedule();
    return TX_SUCCESS;
}

bool tx_mutex_is_wanted(const tx_mutex &mutex)
{
    return mutex.waiters.first != nullptr;
}
