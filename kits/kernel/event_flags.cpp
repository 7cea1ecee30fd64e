// event_flags.cpp: groups of flags that threads wait for.
#include "kits/kernel/kernel.h"
#include "kits/kernel/scheduler.h"
#include "kits/kernel/thread_core.h"

namespace {

// TX_AND and TX_OR_CLEAR are single bits of an option, and TX_AND_CLEAR has both.
bool satisfied(std::uint32_t flags, std::uint32_t wanted, unsigned option)
{
    // With flags 0b0010 and wanted 0b0110, TX_OR is satisfied and TX_AND isn't.
    return option & TX_AND ? (flags & wanted) == wanted : (flags & wanted) != 0;
}

}  // namespace

tx_status tx_event_flags_create(tx_event_flags &group, const char *name)
{
    kernel_call();
    group = {};
    group.name = name;
    return TX_SUCCESS;
}

tx_status tx_event_flags_delete(tx_event_flags &group)
{
    kernel_call();
    wake_all(group.waiters, TX_DELETED);
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_event_flags_set(tx_event_flags &group, std::uint32_t flags, unsigned option)
{
    kernel_call();
    if (option == TX_AND) {
        // Taking flags away can't satisfy a thread that still waits, so no waiter is looked at.
        group.flags &= flags;
        return TX_SUCCESS;
    }
    group.flags |= flags;
    // All waiters see the same flags: clearing is applied after each has been checked.
    std::uint32_t cleared = 0;
    for (tx_thread *thread = group.waiters.first; thread;) {
        tx_thread &waiter = *thread;
        // Read before wake(), which may take the waiter off this list.
        thread = next_waiter(waiter);
        if (!satisfied(group.flags, waiter.wanted_flags, waiter.flags_option))
            continue;
        if (waiter.flags_option & TX_OR_CLEAR)
            cleared |= waiter.wanted_flags;
        *static_cast<std::uint32_t *>(waiter.core->wait_buffer) = group.flags;
        wake(waiter, TX_SUCCESS);
    }
    // Flags that no clearing waiter asked for stay set for later calls.
    group.flags &= ~cleared;
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_event_flags_get(tx_event_flags &group, std::uint32_t wanted, unsigned option,
                             std::uint32_t *actual, std::uint32_t wait)
{
    kernel_call();
    std::uint32_t unused;
    // A thread that waits gets its result through this reference. With a null `actual` it refers
    // to a local, which lasts until wait_in() returns.
    std::uint32_t &seen = actual ? *actual : unused;
    seen = group.flags;
    if (satisfied(group.flags, wanted, option)) {
        if (option & TX_OR_CLEAR)
            group.flags &= ~wanted;
        return TX_SUCCESS;
    }
    if (wait == TX_NO_WAIT)
        return TX_NO_EVENTS;
    // Comes after the TX_NO_WAIT case, so that an interrupt handler can still poll the flags.
    if (!may_wait())
        return TX_WAIT_ERROR;
    tx_thread &self = *tx_thread_identify();
    // tx_event_flags_set reads these from the waiter's record, so they are filled in before the
    // thread joins the list.
    self.wanted_flags = wanted;
    self.flags_option = option;
    self.core->wait_buffer = &seen;
    return wait_in(group.waiters, TX_EVENT_FLAG, &group, wait, TX_NO_EVENTS);
}
