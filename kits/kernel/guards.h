// guards.h: hold a lock for as long as the guard lives.
#pragma once

#include "kits/board/cpu.h"
#include "kits/kernel/kernel.h"

// Holds a mutex, after waiting for it as long as it takes. An interrupt handler can't hold one, and
// a timer's callback can't wait for one: that is reported on the host's error output, and the code
// goes on without the mutex.
class mutex_guard {
public:
    explicit mutex_guard(tx_mutex &mutex);
    ~mutex_guard() { tx_mutex_put(mutex_); }
    mutex_guard(const mutex_guard &) = delete;
    mutex_guard &operator=(const mutex_guard &) = delete;

private:
    tx_mutex &mutex_;
};

// The same for a semaphore that counts to 1, where such misuse isn't reported. A thread that takes
// it twice waits for itself.
class semaphore_guard {
public:
    explicit semaphore_guard(tx_semaphore &semaphore) : semaphore_{semaphore}
    {
        tx_semaphore_get(semaphore_, TX_WAIT_FOREVER);
    }
    ~semaphore_guard() { tx_semaphore_put(semaphore_); }
    semaphore_guard(const semaphore_guard &) = delete;
    semaphore_guard &operator=(const semaphore_guard &) = delete;

private:
    tx_semaphore &semaphore_;
};

// Masks interrupts. Guards nest; keep the section short, and never wait in it.
class irq_guard {
public:
    irq_guard() : was_masked_{cpu_irq_masked()} { cpu_set_irq_masked(true); }
    ~irq_guard() { cpu_set_irq_masked(was_masked_); }
    irq_guard(const irq_guard &) = delete;
    irq_guard &operator=(const irq_guard &) = delete;

private:
    bool was_masked_;
};
