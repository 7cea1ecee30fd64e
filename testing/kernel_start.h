// kernel_start.h: what tests, fuzzers and benchmarks give the kernel to call when it starts.
#pragma once

#include "common/base/memory/memory.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/interrupt/irq.h"
#include "kits/board/bus.h"
#include "kits/kernel/start.h"
#include "machine/core/memory.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"

// Tests, fuzzers and benchmarks go on as a kernel thread of this priority.
constexpr unsigned test_priority = 16;

// Without a board: all free RAM becomes the system heap.
inline void make_one_heap(void *first_free_memory)
{
    auto *start = static_cast<std::byte *>(first_free_memory);
    std::byte *end = machine::ram().data() + machine::ram().size();
    mem_init_sys_heap(start, static_cast<std::uint32_t>(end - start));
}

// On a board: starts the tick, and creates the cached and the uncached heap.
inline void start_tick_and_heaps(void *first_free_memory)
{
    irq_controller_init();
    irq_attach_handler(tick_interrupt, irq_any_slot, tx_tick_interrupt, tick_interrupt);
    irq_enable(tick_interrupt);

    auto *uncached = bus_pointer<std::byte>(hwconfig_cached_end());
    auto *cached = static_cast<std::byte *>(first_free_memory);
    mem_init_uncached_heap(uncached, hwconfig_reserved_top());
    mem_init_sys_heap(cached, static_cast<std::uint32_t>(uncached - cached));
}
