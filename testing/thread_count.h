// thread_count.h: counts the kernel's threads, so that tests find those that never end.
#pragma once

#include "kits/kernel/kernel.h"

inline unsigned thread_count()
{
    unsigned count = 1;
    tx_thread *first = tx_thread_created_ring();
    for (tx_thread *thread = first->created_next; thread != first; thread = thread->created_next)
        ++count;
    return count;
}
