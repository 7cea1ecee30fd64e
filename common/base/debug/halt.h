// halt.h: halts the firmware after a fatal error, and makes the machine safe first.
#pragma once

// Masks interrupts and calls the hooks of dbg_register_assert_hook(), so that nothing can switch a
// heater, high voltage or a motor on again. Then sends what still waits for the console. A halt
// within a halt goes straight on to its report, and a third one stops the core.
void dbg_run_assert_hooks();

// Says which hooks were called, and stops the core.
[[noreturn]] void dbg_halt();
