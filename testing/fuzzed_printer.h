// fuzzed_printer.h: the whole printer without a fixture, for fuzzers.
#pragma once

#include <cstdlib>

#include "kits/kernel/kernel.h"
#include "machine/board/board.h"
#include "machine/core/context.h"
#include "machine/core/memory.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"
#include "testing/kernel_start.h"

// Switches it on, waits until it is ready, and goes on as a kernel thread of priority 16. Once a
// process.
inline void start_fuzzed_printer()
{
    static tx_thread self;
    machine::fit_ram(product_ram_size);
    // Never destroyed, and "volatile" for the leak checker: see bare_board.h.
    [[maybe_unused]] static auto *volatile running = new machine::context;
    [[maybe_unused]] static auto *volatile board =
        new machine::board{{}, machine::stored_bytes::keep::changes};
    firmware_start_as(self, "fuzzer", test_priority);
    tx_thread_sleep(20 * TX_TICKS_PER_SECOND);
    // Ends without static destructors. They would take the TCP/IP stack's interfaces away, and the
    // leak checker would report the multicast groups that these hold.
    std::atexit([] { std::_Exit(0); });
}
