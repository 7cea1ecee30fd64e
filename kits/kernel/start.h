// start.h: how the kernel comes to run, and how interrupts reach it.
#pragma once

#include "kits/kernel/kernel.h"

// Calls `define`, in which the application creates its first objects, with the first address of RAM
// that nothing uses. Then runs the threads. Doesn't return.
[[noreturn]] void tx_kernel_enter(void (*define)(void *first_free_memory));

// The same, but returns: the caller goes on as the thread `caller`, with the stack that it has.
void tx_kernel_enter_as(tx_thread &caller, const char *name, unsigned priority,
                        void (*define)(void *first_free_memory));

// Bracket every interrupt service. Leaving may switch to another thread.
void tx_irq_enter();
void tx_irq_leave();

// The interrupt handler for the 10 ms tick. It ignores its argument.
void tx_tick_interrupt(std::uint32_t);
