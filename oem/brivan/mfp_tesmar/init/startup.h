// startup.h: from the first instruction to a running printer, and back.
#pragma once

// What the core begins with, interrupts masked and no kernel. Starts every service in its order,
// and calls `when_started`, if given, at the end in a thread. Doesn't return.
[[noreturn]] void firmware_start(void (*when_started)() = nullptr);

// Ends all jobs, stores what has to be stored, and stops the hardware.
void SysShutdown();
// Only the hardware that could still interrupt or move data.
void SysShutdownHardware();
