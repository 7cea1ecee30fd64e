// startup.h: from the first instruction to a running printer, and back.
#pragma once

#include <cstdint>

#include "common/base/startup/shutdown.h"

struct tx_thread;

// On the product's board. The firmware reads it from the boot words.
constexpr std::uint32_t product_ram_size = 128 * 1024 * 1024;

// The interrupt of the kernel's tick.
constexpr unsigned tick_interrupt = 54;

// What the core begins with, interrupts masked and no kernel. Starts every service in its order,
// and calls `when_started`, if given, at the end in a thread. Doesn't return.
[[noreturn]] void firmware_start(void (*when_started)() = nullptr);
// For tests: the caller goes on as a kernel thread, when all services have started.
void firmware_start_as(tx_thread &caller, const char *name, unsigned priority);
