// cpu_support.h: the core's cycle counter, caches and interrupt mask, as drivers use them.
#pragma once

#include <cstdint>

// Masks interrupts and returns 1 when they were masked already; the pair nests. See also irq_guard.
int cpu_disable_interrupts();
void cpu_restore_interrupts(int were_masked);

// The counter runs at the core's clock and wraps after 2^32 cycles.
std::uint32_t cpu_get_cycle_count();
void cpu_set_cycle_count(std::uint32_t value);
// Busy-waits.
void cpu_spin_delay_usec(std::uint32_t usec);

// Clean before a device reads a buffer, and invalidate after it wrote one. To invalidate a part of
// a line would throw away what a neighbour has written, and halts the firmware.
void cpu_dcache_clean_range(const void *address, std::uint32_t size);
void cpu_dcache_invalidate_range(const void *address, std::uint32_t size);
void cpu_dcache_clean_all();
std::uint32_t cpu_get_dcache_line_size();

enum cpu_context_t : int {
    cpu_in_thread = 1,
    cpu_in_interrupt = 2,  // or with interrupts masked: blocking is forbidden
};
cpu_context_t cpu_get_exec_context();

// Registers the power driver "CPU".
void cpu_pwr_init();
