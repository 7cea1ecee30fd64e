// semaphore.cpp: counting semaphores.
#include "kits/kernel/kernel.h"
#include "kits/kernel/scheduler.h"

tx_status tx_semaphore_create(tx_semaphore &semaphore, const char *name, std::uint32_t count)
{
    kernel_call();
    semaphore = {};
    semaphore.name = name;
    semaphore.count = count;
    return TX_SUCCESS;
}

tx_status tx_semaphore_delete(tx_semaphore &semaphore)
{
    kernel_call();
    // Each waiter's tx_semaphore_get() returns TX_DELETED.
    wake_all(semaphore.waiters, TX_DELETED);
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_semaphore_get(tx_semaphore &semaphore, std::uint32_t wait)
{
    kernel_call();
    // Comes before may_wait(), so interrupts and timer callbacks can also take a count that is
    // there.
    if (semaphore.count > 0) {
        semaphore.count -= 1;
        return TX_SUCCESS;
    }
    if (wait == TX_NO_WAIT)
        return TX_NO_INSTANCE;
    if (!may_wait())
        return TX_WAIT_ERROR;
    return wait_in(semaphore.waiters, TX_SEMAPHORE_SUSP, &semaphore, wait, TX_NO_INSTANCE);
}

tx_status tx_semaphore_put(tx_semaphore &semaphore)
{
    kernel_call();
    if (!semaphore.waiters.first) {
        semaphore.count += 1;
        return TX_SUCCESS;
    }
    // The unit goes straight to the longest waiter and the count stays 0, so no other thread can
    // take it before the woken one runs.
    wake(*semaphore.waiters.first, TX_SUCCESS);
    reschedule();
    return TX_SUCCESS;
}
