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
#include "testing/kernel_start.h"
#include "testing/test_ram.h"

// Switches it on, and goes on as a kernel thread of priority 16. Once a process.
inline void start_bare_board()
{
    static tx_thread self;
    machine::fit_ram(product_ram_size);
    // Never destroyed: kernel threads still use them when the process ends. "volatile" keeps the
    // pointers in memory, where the leak checker looks for them.
    [[maybe_unused]] static auto *volatile running = new machine::context;
    [[maybe_unused]] static auto *volatile board =
        new machine::board{{}, machine::stored_bytes::keep::changes};
    hwconfig_read_boot_words();
    cpu_set_vectors({.irq = irq_serve_request});
    tx_kernel_enter_as(self, "main", test_priority, start_tick_and_heaps);
}
