// start.h: how the kernel comes to run, and how interrupts reach it.
#pragma once

#include "kits/kernel/kernel.h"

// Calls `define`, in which the application creates its first objects, with the first address of RAM
// that nothing uses. Then runs the threads. Doesn't return.
[[noreturn]] void tx_kernel_enter(void (*define)(void *first_free_memory));

// The same, but the caller goes on as a thread itself.
void tx_kernel_enter_as(tx_thread &caller, const char *name, unsigned priority,
                        void (*define)(void *first_free_memory));

// Bracket every interrupt service. Leaving may switch to another thread.
void tx_irq_enter();
void tx_irq_leave();

// The routine of the 10 ms tick's interrupt.
void tx_tick_interrupt(std::uint32_t);
