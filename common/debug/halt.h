// halt.h: how a run ends: the machine is made safe first, and nothing goes on afterwards.
#pragma once

// Masks interrupts and calls the halt hooks, so that nothing can switch a heater, high voltage or a
// motor on again. A halt within a halt skips the hooks, and a third stops the core at once.
void dbg_run_assert_hooks();

// Sends what still waits for the console, says which hooks were called, and stops the core.
[[noreturn]] void dbg_halt();
