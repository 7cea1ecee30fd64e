// startup.h: from the first instruction to a running printer, and back.
#pragma once

#include "common/base/startup/shutdown.h"

// The interrupt of the kernel's tick.
constexpr unsigned tick_interrupt = 54;

// What the core begins with, interrupts masked and no kernel. Starts every service in its order,
// and calls `when_started`, if given, at the end in a thread. Doesn't return.
[[noreturn]] void firmware_start(void (*when_started)() = nullptr);
