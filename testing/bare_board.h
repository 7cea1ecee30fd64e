// bare_board.h: a board with kernel and heaps but no services, for fuzzers and benchmarks.
#pragma once

#include "common/base/memory/mlimiter.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/interrupt/irq.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"
#include "kits/kernel/start.h"
#include "machine/board/board.h"
#include "machine/core/context.h"
#include "machine/core/memory.h"

// Switches it on, and goes on as a kernel thread of priority 16. Once a process.
inline void start_bare_board()
{
    constexpr std::uint32_t ram_size = 128 * MiB;
    constexpr unsigned tick_interrupt = 54;
    static tx_thread self;
    machine::fit_ram(ram_size);
    // A board is switched off, not taken apart.
    [[maybe_unused]] static auto *volatile running = new machine::context;
    [[maybe_unused]] static auto *volatile board =
        new machine::board{{}, machine::stored_bytes::keep::changes};
    hwconfig_read_boot_words();
    cpu_set_vectors({.irq = irq_serve_request});
    tx_kernel_enter_as(self, "main", 16, [](void *first_free_memory) {
        irq_controller_init();
        irq_attach_handler(tick_interrupt, 0, tx_tick_interrupt, tick_interrupt);
        irq_enable(tick_interrupt);
        auto *uncached = bus_pointer<std::byte>(hwconfig_cached_end());
        auto *cached = static_cast<std::byte *>(first_free_memory);
        mem_init_uncached_heap(uncached, hwconfig_reserved_top());
        mem_init_sys_heap(cached, static_cast<std::uint32_t>(uncached - cached));
    });
}
